#include "engine/project/change/take_over.h"

#include "common/files/files.h"
#include "engine/project/alarms/sql_alarms.h"
#include "engine/project/change/alarm_level_changes.h"
#include "engine/project/change/change_log.h"
#include "engine/project/change/project_copy.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/model/state/statistic_results.h"
#include "engine/project/model/state/view_state.h"
#include "engine/project/runtime/project_jobs.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/project/tokens/variables.h"
#include "engine/settings/program/settings.h"
#include "support/audit_lines.h"
#include "support/file_size_limit.h"
#include "support/logged_messages.h"
#include "support/scanning_project.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"

#include <gtest/gtest.h>

#include <chrono>

namespace {

class TakeOver : public testing::Test {
protected:
    TakeOver()
    {
        MakeDataFileName(*project);
        TheAuditTrail().SetActive(true);
    }

    void SwitchToAutomaticFiles()
    {
        WriteTestFile(TestPath("Plant.dat"), "blocks");
        WriteTestFile(TestPath("Plant.IDX"), "index");
        const auto edited = CreateCopy(*project);
        edited->settings.autoFile.mode = AutoFileMode::Standard;
        ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::None);
    }

    TestClock clock;
    TestDevices devices;
    std::shared_ptr<CProject> project = MakeProjectOn(devices.AddScripted(3));
};

TEST_F(TakeOver, ACopySavesTheSameFileAndSharesNothing)
{
    SetTestAlarm(project->channels[1], 3, ALARM_TYPE_L, "4");
    SetVariable(*project, "Lot", {VariableType::Text, "A7"}, VariableFlag::Stored);
    project->settings.description.enterprise = "Works";
    ASSERT_EQ(SaveProjectFile(*project), SaveResult::Saved);
    const QByteArray original = ReadTestFile(project->files.path);

    const auto copy = CreateCopy(*project);
    project->channels[1].settings.tag = "changed";
    ASSERT_EQ(SaveProjectFile(*copy), SaveResult::Saved);
    EXPECT_EQ(ReadTestFile(project->files.path), original);
    EXPECT_EQ(copy->layout.order[1], &copy->channels[1]);
    EXPECT_FALSE(CopyChannel(copy->channels[1], ChannelPart::Formula).settings.levels[3].enabled);
}

TEST_F(TakeOver, ChannelsKeepTheirStateAndAlarmsInAnotherOrder)
{
    const auto edited = CreateCopy(*project);
    edited->channels.Insert(0, edited->channels[2]).settings.tag = "moved";
    edited->channels.Remove(2, 2);

    project->channels[2].run.current = {0, 33};
    project->channels[2].run.levels[1].active = true;
    project->alarms.current = {{.channelId = 2, .channelNumber = 2}, {.channelId = 3, .channelNumber = 3}};
    project->settings.measurementStarts.times = {1000};
    ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::None);

    ASSERT_EQ(project->channels.Count(), 2);
    const Channel& moved = project->channels[0];
    EXPECT_EQ(moved.settings.tag, "moved");
    EXPECT_EQ(moved.run.current.value, 33);
    EXPECT_TRUE(moved.run.levels[1].active);
    EXPECT_EQ(project->layout.order.back(), &moved);
    ASSERT_EQ(project->alarms.current.size(), 1u);
    EXPECT_EQ(project->alarms.current[0].channelNumber, 1);
    EXPECT_EQ(project->settings.measurementStarts.times, std::vector{1000.0});
}

TEST_F(TakeOver, AChannelThatIsAddedBeforeTheStartHasNoValue)
{
    const auto edited = CreateCopy(*project);
    edited->channels.Append({}).settings.uniqueId = 9;
    ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::None);
    EXPECT_EQ(project->channels[3].run.current.Status(), ValueStatus::NoData);
}

TEST_F(TakeOver, TheEventsOfAChannelStayWithItInTheirFileToo)
{
    AddChannelEvent(project->channels[1], {.time = 20, .text = "cleaned"});
    ASSERT_TRUE(SaveChannelEvents(*project));
    const auto edited = CreateCopy(*project);
    edited->channels.Insert(0, {}).settings.uniqueId = 9;
    ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::None);
    ASSERT_EQ(ReadChannelEvents(*project), ChannelEventsRead::Read);
    EXPECT_TRUE(project->channels[1].events.empty());
    EXPECT_EQ(project->channels[2].events.size(), 1U);
}

TEST_F(TakeOver, TheLastStatisticStaysWithItsChannelsAndTheLastScansAreNotTakenForThoseOfOthers)
{
    StatisticResultInfo result{.scanCount = 1};
    for (const float mean : {1, 2, 3})
        result.channels.push_back({.mean = mean});
    StoreStatisticResult(*project, result, StatisticHolder::First);
    InitScanHistory(*project);
    StoreScanInHistory(*project, 1000, {}, std::vector<std::uint8_t>(3 * ValueSlotSize));

    const auto edited = CreateCopy(*project);
    edited->channels.Remove(0, 1);
    edited->channels.Insert(1, {}).settings.uniqueId = 9;
    ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::None);
    std::vector<float> means;
    for (const StatisticResultItemInfo& channel : project->statistics.holders[0].channels)
        means.push_back(channel.mean);
    EXPECT_EQ(means, (std::vector<float>{2, 0, 3}));
    EXPECT_FALSE(CopyNewestScan(*project, ScanHistory::ShortTerm));
}

TEST_F(TakeOver, AlarmsThatWaitForTheDatabaseFollowThousandsOfChannelsWithoutAPause)
{
    constexpr int Count = 10'000;
    const auto plant = MakeTestProject(Count);
    plant->settings.sqlConnection = 0;
    for (Channel& channel : plant->channels) {
        channel.settings.sqlColumnName = "T";
        channel.settings.levels[0].flags.Set(ALARM_FLAG_LOG);
        AddSqlAlarmRecord(*plant, channel, 0, {.startTime = 1000});
    }
    const std::vector<int> formerIds = ChannelIds(*plant);
    plant->channels.Remove(0, 1);
    plant->channels.Insert(1, {}).settings.uniqueId = Count + 1;
    const auto begin = std::chrono::steady_clock::now();
    RenumberSqlAlarmRecords(*plant, formerIds);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
    const std::vector<SQLAlarmInfo> records = TakeSqlAlarmRecords(*plant);
    ASSERT_EQ(records.size(), Count - 1U);
    EXPECT_EQ(records[0].channelNumber, 1);
    EXPECT_EQ(records[1].channelNumber, 3);
}

TEST_F(TakeOver, AReaderThatOutlastsTheWaitKeepsItsChannels)
{
    {
        const ProjectUse reader(*project);
        const Channel* held = &project->channels[0];
        ApplyConfiguration(*project, *CreateCopy(*project), TakeMath::No, ChangeLogMode::None);
        ProcessFileFlags(*project);
        ASSERT_EQ(project->views.retiredChannels.size(), 1u);
        EXPECT_EQ(&project->views.retiredChannels[0][0], held);
    }
    project->run.jobs.Set(ProjectJob::SettingsChanged); // as while configurations come without a break
    ProcessFileFlags(*project);
    EXPECT_TRUE(project->views.retiredChannels.empty());
}

TEST_F(TakeOver, AnAlarmLimitThatIsChangedWhileAMessageShowsIsKept)
{
    struct RemoteUser : ScriptedPrompts {
        RequestResult Request(const RequestPrompt& prompt) override
        {
            EXPECT_TRUE(ApiSetChannelAlarmValue({project, 1, 0}, 1, -1, "7"));
            return ScriptedPrompts::Request(prompt);
        }
        explicit RemoteUser(CProject& changed) : project(changed) {}
        CProject& project;
    };
    project->settings.dynamicAlarmFiles = {
        {.name = "Batch", .zones = {{.start = 0, .end = 60, .channels = std::vector<DAFChannelInfo>(3)}}}};
    ASSERT_TRUE(WriteDAFFile(MakeDAFFileName(*project, "Batch"), project->settings.dynamicAlarmFiles[0], 3));
    const auto edited = CreateCopy(*project);
    project->edit.workingCopy = edited;
    edited->channels.Remove(2, 1);
    InitScanDevices(*edited);

    const RemoteUser user(*project);
    const FileSizeLimit fullDisk(1); // the bands cannot be adapted to the fewer channels, which the user is told
    ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::None);
    EXPECT_EQ(user.shown.size(), 1);
    EXPECT_EQ(project->channels[0].settings.levels[0].valueText, "7");
}

TEST_F(TakeOver, TheDataFileBecomesTheFirstOfASeries)
{
    SwitchToAutomaticFiles();
    EXPECT_EQ(ReadTestFile(TestPath("Plant~start.dat")), "blocks");
    EXPECT_TRUE(FileExists(TestPath("Plant~start.IDX")));
    EXPECT_FALSE(FileExists(TestPath("Plant.dat")));
    EXPECT_EQ(project->files.onlineDataFile.Get(), TestPath("Plant~2024_12_24.dat"));
}

TEST_F(TakeOver, AClientsOwnConfigurationLeavesTheFilesThatItsServerRecords)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.general.operationMode = OperationMode::Client; });
    project->run.condition.Set(ProjectState::LocalCopy);
    SwitchToAutomaticFiles();
    EXPECT_EQ(ReadTestFile(TestPath("Plant.dat")), "blocks");
    EXPECT_EQ(project->files.dataFile.Get(), TestPath("Plant.dat"));
}

TEST_F(TakeOver, AFailedRenameLeavesTheFilesAndIsReported)
{
    WriteTestFile(TestPath("Plant~start.IDX"), "in the way");
    SwitchToAutomaticFiles();
    EXPECT_EQ(ReadTestFile(TestPath("Plant.dat")), "blocks");
    EXPECT_NE(project->files.dataFile.Get(), TestPath("Plant~start.dat"));
    EXPECT_EQ(LoggedMessageKinds(), std::vector{MessageKind::DiskWriteError});
}

TEST_F(TakeOver, EveryDifferenceIsLoggedEvenWhereTheFolderCannotBeWritten)
{
    project->files.path = TestPath("missing/Plant.pro");
    const auto edited = CreateCopy(*project);
    SetScanInterval(*edited, 90);
    edited->settings.autoStopScans = {true, 50};
    edited->settings.reduction = {.type = ReductionType::Controlled,
                                  .intervalSaving = true,
                                  .interval = 2.5f,
                                  .intervalUnit = TimeUnit::Minutes,
                                  .imageChannels = {}};
    edited->edit.changeMarks.Set(ChangeMark::DataReduction);
    edited->edit.pendingChangeLines = {"2: changed"};
    edited->channels[0].settings.displayLow = 5e-8;
    ChannelSettings& second = edited->channels[1].settings;
    second.displayLow = 0.001;
    second.automaticDecimals = !second.automaticDecimals; // as a configuration window does by itself
    second.color = 0xFF;
    second.dataMode = DataMode::Hold;
    second.outputs[4].outputName = "AO";
    second.levels[10].extendedDelay.eventKind = AlarmEventKind::BothEdges;
    SetTestAlarm(edited->channels[2], 0, ALARM_TYPE_H_OFL, "9");
    AddTestChannel(*edited);

    LogConfigurationChanges(*project, *edited);
    EXPECT_TRUE(AuditLines(AuditAction::ProjectChanged).isEmpty()) << "nothing was ever recorded";

    project->run.condition.Clear(ProjectState::NoRecordedData);
    ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::Edited);
    EXPECT_EQ(AuditLines(AuditAction::ProjectChanged).join('\n').toStdString(),
              "Sample rate: 90 s (1 s)\n"
              "Data reduction: Controlled Interval: 2.5 min, mean values Off; First scan Off  (Off)\n"
              "DAQ stop after: On, 50 scans (Off, 100 scans)\n"
              "Alarm action,  2: changed\n"
              "Channel 2, Color changed\n"
              "Channel 2, YMin: 0.001 (0)\n"
              "Channel 2, level 11: alarm event delay settings: Off, delay 1 s, 0->1 + 1->0, retrig. Off, chn: 1, "
              "invert: Off (Off, 1s, 0->1, Off, 1, Off)\n"
              "Channel 2, output 5: AO (Off)\n"
              "Channel  2, data mode: Hold (On)\n"
              "Channel 3, level 1, alarm: On (Off)\n"
              "Channel 3, level 1, alarm type: HO (H)\n"
              "Channel 3, level 1, alarm value: 9 (0)\n"
              "Numbers of channels changed: 4 (3)");
}

TEST_F(TakeOver, AServerLogsAlsoWhatOnlyTheWindowOfItsClientKnows)
{
    project->run.condition.Clear(ProjectState::NoRecordedData);
    const auto view = CreateCopy(*project);
    view->settings.origin = ProjectOrigin::RemoteView;
    const auto edited = CreateCopy(*view);
    edited->edit.changeMarks.Set({ChangeMark::AutoFile, ChangeMark::Extras});
    edited->edit.pendingChangeLines = {"new message: Too\thot", "Alarm action deleted: SMS"};
    ApplyConfiguration(*view, *edited, TakeMath::No, ChangeLogMode::Edited);
    const qsizetype shownToClient = AuditLines(AuditAction::ProjectChanged).size();

    edited->edit.changeMarks = {};
    edited->edit.pendingChangeLines.clear();
    project->edit.commentSupplied = true;
    ApplyConfiguration(*project, *edited, TakeMath::No, ChangeLogMode::Received);
    EXPECT_EQ(AuditLines(AuditAction::ProjectChanged).mid(shownToClient).join('\n').toStdString(),
              "AutoFile\n"
              "Alarm action,  new message: Too hot\n"
              "Alarm action,  Alarm action deleted: SMS\n"
              "Project extras");
}

} // namespace
