#include "common/files/paths.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/last_device_error.h"
#include "engine/hooks/batch_info.h"
#include "engine/project/change/project_copy.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/runtime/device_preparation.h"
#include "engine/project/runtime/device_texts.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/runtime/start_checks.h"
#include "support/audit_lines.h"
#include "support/logged_messages.h"
#include "support/scanning_project.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"

#include <gtest/gtest.h>

namespace {

class ProjectDevices : public testing::Test, public MeasurementControl {
protected:
    ProjectDevices()
    {
        AddDeviceChannel(*project, second, 1);
        InitScanDevices(*project);
        first.On(DEV_CMD_SET_DEVICE_PARAMETERS, [this](const DriverCall& call) {
            for (DeviceUpdateInfo& update : *call.block.deviceUpdates) {
                update.typeText = update.deviceTypeText = "H";
                update.deviceLimit = 1;
                sent.push_back(update);
            }
            return DEV_STATUS_CONTINUE;
        });
    }

    std::vector<std::shared_ptr<CProject>> RunningProjects() override { return running; }
    DeviceInfoResult ReadDeviceInfo(int index, bool silent, MessageWindow*) override
    {
        silentQueries.push_back(silent);
        return {.ok = SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index) == DEV_STATUS_CONTINUE};
    }

    void Prepare()
    {
        ASSERT_TRUE(CheckDeviceChannels(*project));
        ASSERT_TRUE(PrepareDevices(*project));
        ASSERT_TRUE(DeviceChannelCheck(*project));
    }

    AlarmLevelSettings& SetDeviceLevel(int position, int level, const QString& limit)
    {
        AlarmLevelSettings& settings = SetTestAlarm(project->channels[position], level, ALARM_TYPE_H, limit);
        settings.flags.Set(ALARM_FLAG_SET_DEVICE);
        ResolveAlarmReferences(project->channels[position], *project);
        return settings;
    }

    TestClock clock;
    ScriptedPrompts prompts;
    TestDevices devices;
    ScriptedDevice& first = devices.AddScripted(2);
    ScriptedDevice& second = devices.AddScripted(1);
    std::shared_ptr<CProject> project = MakeProjectOn(first);
    std::vector<std::shared_ptr<CProject>> running;
    std::vector<bool> silentQueries;
    std::vector<DeviceUpdateInfo> sent;
    Connection<MeasurementControl> connection{*this};
};

TEST_F(ProjectDevices, QueriesShareTheirRetriesAndOnlyTheLastOneSpeaks)
{
    second.Answer(DEV_CMD_GET_DEVICE_INFO, DEV_STATUS_ERROR);
    EXPECT_FALSE(CheckDeviceChannels(*project));
    EXPECT_EQ(silentQueries, (std::vector{true, true, true, true, false}));
}

TEST_F(ProjectDevices, AnUnknownInputOrDeviceStopsTheStart)
{
    project->channels[1].settings.inputName = "7";
    EXPECT_FALSE(CheckDeviceChannels(*project, AllDevices, false, StartOption::Silent));
    EXPECT_TRUE(LastDeviceError().startsWith("The project channel 2 is not supported"));

    second.Record().active = false;
    EXPECT_EQ(ResolveProjectDevices(*project, StartOption::Silent), StartResult::Failed);
    EXPECT_TRUE(LastDeviceError().startsWith("The instrument ADC-2 of the project can not be found"));
    EXPECT_TRUE(prompts.shown.isEmpty());
}

TEST_F(ProjectDevices, SuspendedDevicesAreConfirmedOrLoggedOnce)
{
    second.Record().suspendAtStart = SuspendMode::Suspended;
    EXPECT_EQ(ResolveProjectDevices(*project), StartResult::Cancelled);
    EXPECT_EQ(ResolveProjectDevices(*project, {StartOption::LogSuspended, StartOption::MarkSuspended}),
              StartResult::Started);
    EXPECT_EQ(ResolveProjectDevices(*project), StartResult::Started);
    EXPECT_EQ(LoggedMessageKinds(), std::vector{MessageKind::DeviceSuspended});

    Prepare();
    EXPECT_EQ(second.Count(DEV_CMD_PREPARE_MEASUREMENT), 0);
    EXPECT_EQ(second.Record().openState, OpenState::Acquired);
}

TEST_F(ProjectDevices, ASharedDeviceIsPreparedOnceAndEndedByItsLastProject)
{
    project->channels[1].settings.unit = "old";
    EXPECT_FALSE(DeviceChannelCheck(*project));
    Prepare();
    EXPECT_EQ(project->channels[1].settings.unit, "V");
    EXPECT_EQ(project->channels[1].run.deviceInput, 1);

    running = {MakeProjectOn(first, "Other")};
    EXPECT_TRUE(PrepareDevices(*running[0]));
    EXPECT_EQ(first.Count(DEV_CMD_PREPARE_MEASUREMENT), 1);

    second.Record().openState = OpenState::Blocked;
    EndDeviceMeasurement(*project);
    EXPECT_EQ(first.Count(DEV_CMD_END_MEASUREMENT), 0);
    EXPECT_EQ(second.Count(DEV_CMD_END_MEASUREMENT), 1);
    EXPECT_TRUE(first.Record().inUse && !second.Record().inUse);
}

TEST_F(ProjectDevices, AUnitThatChangesBehindRecordedValuesIsReported)
{
    Prepare();
    project->files.dataFile = TestPath("Plant.dat");
    for (const char* unit : {"kV", "mV"}) {
        for (DeviceChannelInfo& input : first.Record().channelInfo)
            input.unit = unit;
        EXPECT_TRUE(DeviceChannelCheck(*project));
        WriteTestFile(project->files.dataFile, "scans");
    }
    const std::vector<DAMessage> messages = TheMessageLog().Messages();
    ASSERT_EQ(messages.size(), 1U);
    EXPECT_EQ(messages[0].text, GetFileBaseName(project->files.path) +
                                    ": channels 1,2 are in \"mV\" from now on, their earlier values in \"kV\"");
}

TEST_F(ProjectDevices, AnInputThatIsSwitchedOffKeepsItsUnit)
{
    Prepare();
    for (const char* unit : {"mbar", "Skip", "SKIP"}) {
        first.Record().channelInfo[0].unit = unit;
        first.Record().channelInfo[0].decimals = 2;
        DeviceChannelCheck(*project);
        EXPECT_EQ(project->channels[0].settings.unit, "mbar");
    }
}

TEST_F(ProjectDevices, LevelsReachTheDeviceInReverseAndAreAudited)
{
    TheAuditTrail().SetActive(true);
    Prepare();
    SetDeviceLevel(0, 0, "12.5");
    SetDeviceLevel(1, 2, "7").enabled = false;
    SetDeviceLevel(2, 0, "3");
    MakeDeviceUpdateInfo(*project);
    UpdateDevices(*project);

    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[0].limit, 0);
    EXPECT_EQ(AuditLines(AuditAction::DeviceAlarmChanged),
              (QStringList{"ADC - 1, Channel, 2 Alarm level 3 : Off (Off)",
                           "ADC - 1, Channel, 1 Alarm level 1 : On (On), Type: H (H), Value :12.5 (1)"}));
    // The second device's driver knows nothing of levels.
    EXPECT_EQ(LoggedMessageKinds(), std::vector{MessageKind::DeviceSettingError});
}

TEST_F(ProjectDevices, AChangeSendsOnlyTheLevelsThatDiffer)
{
    Prepare();
    for (int level = 0; level < 3; ++level)
        SetDeviceLevel(0, level, "5");
    const std::vector<DeviceUpdateInfo> before = ListDeviceLevels(*project);
    project->channels[0].settings.levels[1].hysteresis = 0.5f;
    project->channels[0].settings.levels[2].flags.Clear(ALARM_FLAG_SET_DEVICE);
    MakeDeviceUpdateInfo(*project, before);

    ASSERT_EQ(project->alarms.deviceUpdates.size(), 1u);
    EXPECT_EQ(project->alarms.deviceUpdates[0].level, 1);
}

TEST_F(ProjectDevices, AVariableLimitIsSentOnceAndOnlyWhileItsSourceIsValid)
{
    Prepare();
    project->run.state.Set(RunState::Measuring);
    SetDeviceLevel(0, 0, "M2");
    project->channels[0].run.levels[0].limit = 42;
    project->channels[1].run.current = ScanChannelInfo::WithStatus(ValueStatus::NoData);
    SendVariableLimitsToDevices(*project);
    EXPECT_TRUE(sent.empty());

    project->channels[1].run.current = {0, 42};
    SendVariableLimitsToDevices(*project);
    SendVariableLimitsToDevices(*project);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].limit, 42);
}

TEST_F(ProjectDevices, ALimitThatIsNotKnownYetIsSentAsSoonAsItIs)
{
    Prepare();
    project->run.state.Set(RunState::Measuring);
    SetDeviceLevel(0, 0, "M2");
    AlarmLevelState& state = project->channels[0].run.levels[0];
    const auto takeValue = [&] {
        project->channels[1].run.current = {0, 42};
        state.limit = 42;
        SendVariableLimitsToDevices(*project);
    };
    takeValue();
    for (const bool start : {false, true}) {
        sent.clear();
        project->channels[1].run.current = ScanChannelInfo::WithStatus(ValueStatus::NoData);
        if (start)
            MakeDeviceUpdateInfo(*project);
        else
            QueueLimitUpdate(*project, project->channels[0], 0);
        EXPECT_TRUE(sent.empty() && project->alarms.deviceUpdates.empty());
        takeValue();
        EXPECT_EQ(sent.size(), 1u);
    }
}

TEST_F(ProjectDevices, ALevelIsSwitchedOffInItsDeviceAlsoWhileItsDelayIsUnknown)
{
    Prepare();
    project->run.state.Set(RunState::Measuring);
    SetDeviceLevel(0, 0, "5");
    AlarmLevelSettings& level = project->channels[0].settings.levels[0];
    level.delayText = "M2";
    level.enabled = false;
    ASSERT_TRUE(ResolveAlarmReferences(project->channels[0], *project));
    project->channels[1].run.current = ScanChannelInfo::WithStatus(ValueStatus::NoData);
    QueueLimitUpdate(*project, project->channels[0], 0);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_FALSE(sent[0].on);
}

TEST_F(ProjectDevices, BatchTextsCountAsSentOnlyWhenEveryDeviceTookThem)
{
    BatchInfo batch;
    batch.deviceTexts.comments[1] = {.caption = {}, .text = "Heating", .sendToDevices = true};
    first.Answer(DEV_CMD_SET_BATCH_TEXT, DEV_STATUS_ERROR);
    QStringList received;
    second.On(DEV_CMD_SET_BATCH_TEXT, [&](const DriverCall& call) {
        received = call.block.texts;
        return DEV_STATUS_CONTINUE;
    });
    EXPECT_FALSE(SendBatchTexts(*project, batch));
    EXPECT_EQ(received, (QStringList{"", "", "", "Heating", ""}));

    batch.deviceTexts.comments[1].sent = true;
    EXPECT_TRUE(SendBatchTexts(*project, batch));
    EXPECT_EQ(FindChannelByDeviceName(*project, "adc - 2", "1"), &project->channels[2]);

    EXPECT_EQ(SendProjectText(*project, "Hello"), TextDelivery::NoTaker);
    second.On(DEV_CMD_SEND_PROJECT_TEXT, [](const DriverCall& call) {
        return call.block.text == "Hello" ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
    });
    EXPECT_EQ(SendProjectText(*project, "Hello"), TextDelivery::Accepted);
    first.Answer(DEV_CMD_SEND_PROJECT_TEXT, DEV_STATUS_ERROR);
    EXPECT_EQ(SendProjectText(*project, "Hello"), TextDelivery::Refused);
}

} // namespace
