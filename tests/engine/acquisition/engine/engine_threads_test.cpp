// The engine with its threads, on the real clock.

#include "common/connector.h"
#include "common/time/waits.h"
#include "engine/acquisition/alarms/online_alarms.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/engine/scan_rules.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/change/project_copy.h"
#include "engine/project/change/take_over.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/runtime/project_jobs.h"
#include "engine/project/saving/project_upkeep.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "support/data_file_decoder.h"
#include "support/logged_messages.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_project.h"

#include <QDir>

#include <gmock/gmock.h>

#include <cstdlib>
#include <latch>

namespace {

constexpr double Patience = 60;

bool TakeScans(const CProject& project, int count)
{
    const int wanted = project.run.scanCount + count;
    const auto hasThem = [&] {
        RunProjectTick();
        return project.run.scanCount >= wanted;
    };
    return WaitUntil(hasThem, Patience);
}

DecodedFile Decode(const QString& file, int channels)
{
    return DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath(file)));
}

/// Real time, which a test can speed up for time-outs or move on for the wall clock.
class HurriedClock : public platform::ClockSource {
public:
    HurriedClock() { platform::SetClockSource(this); }
    ~HurriedClock() override { platform::SetClockSource(nullptr); }

    std::int64_t UtcMilliseconds() override { return ClockSource::UtcMilliseconds() + wallSeconds * 1000; }
    double MonotonicSeconds() override { return ClockSource::MonotonicSeconds() + m_skippedSeconds; }
    void Sleep(int milliseconds) override
    {
        m_skippedSeconds += hurried;
        ClockSource::Sleep(milliseconds);
    }

    std::atomic<bool> hurried = false; ///< every sleep counts as a second
    std::atomic<int> wallSeconds = 0;

private:
    std::atomic<int> m_skippedSeconds = 0;
};

class EngineThreads : public testing::Test {
protected:
    ~EngineThreads() override
    {
        services.Stop();
        for (const auto& project : ProjectDocuments())
            DropProjectDocument(*project);
    }

    std::shared_ptr<CProject> MakeFastProject(int device, const QString& name)
    {
        auto project = MakeDeviceProject(device, name);
        SetScanInterval(*project, 0.005);
        AddTestMathChannel(*project, "X1+X2");
        AlarmLevelSettings& level = SetTestAlarm(project->channels[0], 0, ALARM_TYPE_H, "1");
        level.flags.Set(ALARM_FLAG_LOG);
        level.actions[0] = std::ssize(project->settings.alarms.actions);
        project->settings.alarms.actions.push_back({.type = ALARM_ACTION_MESSAGE});
        return project;
    }

    HurriedClock clock;
    TestDevices devices;
    EngineServices services;
};

TEST_F(EngineThreads, StartReconfigureAndStopUnderLoadLoseNoScan)
{
    UseTestFolderForProgram();
    const int device = devices.AddSimulated(20);
    const auto load = MakeFastProject(device, "Load");
    const auto project = MakeFastProject(device, "Plant");
    services.Start();
    ASSERT_EQ(StartTestProject(*load), StartResult::Started);

    std::size_t scans = 0;
    for (int round = 0; round < 3; ++round) {
        ASSERT_EQ(StartTestProject(*project), StartResult::Started);
        ASSERT_TRUE(TakeScans(*project, 5));
        ASSERT_TRUE(WaitUntil([] { return !GetAlarmMessageList().empty(); }, Patience));
        for (const AlarmMessageInfo& alarm : GetAlarmMessageList())
            UpdateAlarmState(*alarm.project.lock(), alarm.alarmId, {});
        const auto edited = CreateCopy(*project);
        ChangeMathString(edited->channels[20], QString("X1+%1").arg(round));
        InitScanDevices(*edited);
        ASSERT_TRUE(InitMath(*edited));
        ASSERT_EQ(ChangeRunningProject(*project, *edited, TakeMath::Yes, ChangeLogMode::None), StartResult::Started);
        ASSERT_TRUE(TakeScans(*project, 5));
        PauseProject(*project);
        ContinueProject(*project);
        ASSERT_TRUE(TakeScans(*project, 5));
        TheDAManager().RemoveProject(*project);
        scans += project->run.scanCount;
    }
    EXPECT_TRUE(services.Stop());

    EXPECT_EQ(Decode("Plant.dat", 20).blocks.size(), scans);
    EXPECT_EQ(std::ssize(Decode("Load.dat", 20).blocks), load->run.scanCount);
}

TEST_F(EngineThreads, FileChangesOutputsReadersAndBorrowersRunBesideEachOther)
{
    UseTestFolderForProgram();
    ChangeSettings([](BaseConfigInfo& settings) { settings.alarms.backupConditions = true; });
    ScriptedDevice& relays = devices.AddScripted(1);
    relays.OfferIo(0, 1, 1);
    const int device = devices.AddSimulated(20);
    const auto project = MakeFastProject(device, "Plant");
    project->settings.autoFile = {
        .mode = AutoFileMode::Extended, .triggers = AutoFileTrigger::ScanCount, .scanLimit = 20};
    std::vector<AlarmActionInfo>& actions = project->settings.alarms.actions;
    project->channels[0].settings.levels[0].actions[1] = std::ssize(actions);
    actions.push_back({.type = ALARM_ACTION_OUTPUT, .text = "ADC - 1: DO1"});
    project->channels[1].settings.outputs[0].outputName = "ADC - 1: AO1";
    services.Start();
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);

    std::size_t scans = 0;
    for (int round = 0; round < 6; ++round) {
        ASSERT_TRUE(TakeScans(*project, 25));
        SuspendOnline(device);
        ResumeDevice(device);
        for (RecordedDataReader reader(*project, {}); reader.Next();) {
        }
        const auto edited = CreateCopy(*project);
        edited->channels[0].settings.levels[0].valueText = round % 2 ? "-1" : "100";
        InitScanDevices(*edited);
        ASSERT_TRUE(InitMath(*edited));
        ASSERT_EQ(ChangeRunningProject(*project, *edited, TakeMath::Yes, ChangeLogMode::None), StartResult::Started);
        ASSERT_TRUE(TakeScans(*project, 2));
        EXPECT_TRUE(WaitUntil([&] { return relays.DigitalOutput(0) == (round % 2 == 1); }, Patience));
    }
    EXPECT_TRUE(services.Stop());

    for (const QString& file : QDir(TestFolder()).entryList({"Plant*.dat"}))
        scans += Decode(file, 20).blocks.size();
    EXPECT_EQ(scans, project->run.scanCount);
}

TEST_F(EngineThreads, AProjectIsPausedAndEndsWithinSecondsThoughADialogueKeepsItsDevice)
{
    UseTestFolderForProgram();
    const int device = devices.AddSimulated(20);
    const auto project = MakeFastProject(device, "Plant");
    services.Start();
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    ASSERT_TRUE(TakeScans(*project, 5));
    SuspendOnline(device);
    const auto secondsFor = [&](const std::function<void()>& end) {
        // The scan that was in progress when the device was taken may still end.
        const auto isHeldUp = [&] {
            return project->run.state.Has(RunState::ScanInProgress) && IsScanHeldUp(*project);
        };
        EXPECT_TRUE(WaitUntil(isHeldUp, Patience));
        const double start = GetPerformanceSeconds();
        end();
        return GetPerformanceSeconds() - start;
    };
    const ScriptedPrompts user;
    EXPECT_LT(secondsFor([&] { PauseProject(*project); }), 8);
    EXPECT_GT(user.paintCount, 10);
    ContinueProject(*project);
    EXPECT_LT(secondsFor([&] { TheDAManager().RemoveProject(*project); }), 20);
    ResumeDevice(device);
}

TEST_F(EngineThreads, OutputsThatWaitForASuspendedDeviceHoldUpNobodyWhoTakesIt)
{
    const int device = devices.AddSimulated(1);
    services.Start();
    GetDevice(device).suspendAtStart = SuspendMode::Skipped;
    GetDevice(device).measurementHold = OutputState::Waiting;
    const double start = GetPerformanceSeconds();
    SuspendOnline(device);
    EXPECT_LT(GetPerformanceSeconds() - start, 5);
    ResumeDevice(device);
    GetDevice(device).measurementHold = OutputState::None;
}

TEST_F(EngineThreads, TheWindowsStayPaintedWhileASlowDriveTakesTheScansBeforeTheirDataChange)
{
    UseTestFolderForProgram();
    const auto project = MakeFastProject(devices.AddSimulated(20), "Plant");
    services.Start();
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    std::optional<SaveHold> drive(std::in_place, *project);
    ASSERT_TRUE(TakeScans(*project, 5));
    struct : ScriptedPrompts {
        void PaintWindows(bool) override
        {
            if (++paintCount == 5)
                drive->reset();
        }
        std::optional<SaveHold>* drive = nullptr;
    } user;
    user.drive = &drive;
    EXPECT_TRUE(WaitForQueuedData(*project));
    EXPECT_GE(user.paintCount, 5);
}

TEST_F(EngineThreads, TheWindowsStayPaintedWhileTheProgramsEndWaitsForADriveThatIsAway)
{
    UseTestFolderForProgram();
    services.Start();
    TheSaveManager().SaveData({.kind = SaveKind::ProjectAlarms, .path = TestPath("away/Plant.alm"), .data = "A\r\n"});
    clock.hurried = true;
    const ScriptedPrompts user;
    EXPECT_FALSE(services.Stop());
    EXPECT_GT(user.paintCount, 10);
}

TEST_F(EngineThreads, TheResumeListNamesAProjectFileThatExistsAtEveryStepOfAMove)
{
    UseTestFolderForProgram();
    QDir().mkpath(TestPath("alt"));
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.folders.useAlternativeSaving = true;
        settings.folders.alternativeSaving = TestPath("alt");
    });
    ASSERT_TRUE(TheSaveManager().TestAlternativeDirectory());
    const auto project = MakeFastProject(devices.AddSimulated(2), "Plant");
    const auto listed = [] { return ReadTestFile(GetProgramPath(ProgramPath::AutostartList)).split('\r').first(); };
    services.Start();
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    TheDAManager().UpdateRunningProjects();

    ASSERT_TRUE(MoveProjectToAlternative(*project));
    TheDAManager().UpdateRunningProjects();
    EXPECT_EQ(listed(), TestPath("Plant.pro"));
    RunProjectTick();
    EXPECT_EQ(listed(), TestPath("alt/Plant_(1).pro"));
    EXPECT_TRUE(QFile::exists(listed()));

    TheDAManager().SetRestartingItself(true);
    EXPECT_FALSE(ReturnProjectHome(*project));
    EXPECT_TRUE(QFile::exists(listed()));
    TheDAManager().SetRestartingItself(false);
    TheDAManager().RemoveProject(*project);
    EXPECT_TRUE(services.Stop());
}

TEST_F(EngineThreads, AProjectWhoseFolderVanishesRecordsElsewhereAndComesHomeWithEveryScan)
{
    UseTestFolderForProgram();
    QDir().mkpath(TestPath("home"));
    QDir().mkpath(TestPath("alt"));
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.folders.useAlternativeSaving = true;
        settings.folders.alternativeSaving = TestPath("alt");
    });
    ASSERT_TRUE(TheSaveManager().TestAlternativeDirectory());
    const auto project = MakeFastProject(devices.AddSimulated(20), "home/Plant");
    const auto recordUntil = [&project](const std::function<bool()>& condition) {
        const auto holds = [&] {
            project->run.jobs.Set(ProjectJob::SaveNow);
            RunProjectTick();
            return condition();
        };
        return WaitUntil(holds, Patience);
    };
    const auto isLogged = [](MessageKind kind) { return std::ranges::count(LoggedMessageKinds(), kind) > 0; };
    services.Start();
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    ASSERT_TRUE(recordUntil([] { return QFile::exists(TestPath("home/Plant.dat")); }));

    for (const bool returnsWhileRunning : {true, false}) {
        ASSERT_TRUE(QDir().rename(TestPath("home"), TestPath("away")));
        ASSERT_TRUE(recordUntil([] { return QFile::exists(TestPath("alt/Plant_(1).dat")); }));
        ASSERT_TRUE(TakeScans(*project, 5));
        ASSERT_TRUE(QDir().rename(TestPath("away"), TestPath("home")));
        if (!returnsWhileRunning)
            break;
        clock.wallSeconds += 700;
        project->run.jobs.Set(ProjectJob::SaveNow);
        ASSERT_TRUE(TakeScans(*project, 5));
        ASSERT_TRUE(WaitUntil([&] { return isLogged(MessageKind::AlternativeDataReturned); }, Patience));
    }
    TheDAManager().RemoveProject(*project);
    EXPECT_TRUE(services.Stop());

    using enum MessageKind;
    EXPECT_THAT(LoggedMessageKinds(),
                testing::ElementsAre(ProjectDataWriteError, SavingToAlternativeDrive, AlternativeDataReturned,
                                     ProjectDataWriteError, SavingToAlternativeDrive, AlternativeDataReturned));
    const DecodedFile file = Decode("home/Plant.dat", 20);
    EXPECT_EQ(file.fault, "");
    EXPECT_EQ(std::ssize(file.blocks), project->run.scanCount);
    EXPECT_TRUE(std::ranges::is_sorted(file.blocks, {}, &DecodedBlock::time));
    EXPECT_THAT(QDir(TestPath("alt")).entryList({"Plant*"}), testing::IsEmpty());
}

TEST_F(EngineThreads, AStopGetsPastADriverThatBlocksAndItsLateAnswerTouchesNoDevice)
{
    UseTestFolderForProgram();
    ScriptedDevice& blocking = devices.AddScripted(1);
    ScriptedDevice& next = devices.AddScripted(1);
    const auto project = MakeDeviceProject(blocking.Index());
    AddDeviceChannels(*project, next.Index());
    SetScanInterval(*project, 0.005);
    services.Start();
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    ASSERT_TRUE(TakeScans(*project, 5));

    std::latch blocked(1);
    std::latch freed(1);
    blocking.On(DEV_CMD_GET_DATA, [&](const DriverCall&) -> DriverAnswer {
        blocked.count_down();
        freed.wait();
        return DEV_STATUS_ERROR;
    });
    blocked.wait();
    clock.hurried = true;
    TheDAManager().RemoveProject(*project);
    clock.hurried = false;
    const int firstRun = project->run.scanCount;
    EXPECT_TRUE(TheSaveManager().WaitForProjectSaved(*project, Patience));
    EXPECT_EQ(std::ssize(Decode("Plant.dat", 2).blocks), firstRun);

    blocking.Answer(DEV_CMD_GET_DATA, NotHandled);
    next.ForgetCommands();
    const TimeValue blockedAt = TheEngine().PublishedClock();
    freed.count_down();
    ASSERT_TRUE(WaitUntil([&] { return TheEngine().PublishedClock() != blockedAt; }, Patience));
    EXPECT_THAT(next.Commands(), testing::IsEmpty()) << "its measurement has ended";
    EXPECT_EQ(blocking.Record().engineRunMark.load(), PollState::Unused);

    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    ASSERT_TRUE(TakeScans(*project, 5));
    EXPECT_TRUE(services.Stop());
    EXPECT_EQ(std::ssize(Decode("Plant.dat", 2).blocks), firstRun + project->run.scanCount);
}

TEST_F(EngineThreads, AFailedPassIsReportedAndItsDataAreStillSaved)
{
    struct FailingPlugin : PluginHooks {
        bool DLLAllowScan(CProject& project) override
        {
            return project.run.scanCount < 3 ? true : throw std::runtime_error("broken");
        }
    } plugin;
    const Connection<PluginHooks> connection(plugin);
    UseTestFolderForProgram();
    const auto project = MakeFastProject(devices.AddSimulated(2), "Plant");
    services.Start();
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);

    ASSERT_TRUE(WaitUntil([] { return !LoggedMessageKinds().empty(); }, Patience));
    EXPECT_EQ(TheMessageLog().Messages().back().text, "MeasurementThread: 16");
    services.Stop();
    EXPECT_EQ(std::ssize(Decode("Plant.dat", 2).blocks), project->run.scanCount);
}

int MakeExample(const QStringList& arguments)
{
    // Not QProcess, whose way of starting a child ThreadSanitizer does not survive.
    const QString command = QString("'%1/make-example' '%2'").arg(ProgramFolderOfBuild(), arguments.join("' '"));
    const int status = std::system(qPrintable(command));
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST_F(EngineThreads, TheExampleStartsByItselfAlarmsAndAppends)
{
    const QString folder = TestPath("example");
    EXPECT_EQ(MakeExample({folder, "--devices", "501"}), 2);
    ASSERT_EQ(MakeExample({folder, "--devices", "2", "--channels", "3", "--interval", "0.01"}), 0);
    EXPECT_EQ(MakeExample({folder}), 1) << "nothing is overwritten";
    LoadStartupSettings({.arguments = {"--ini", folder + "/#zelk.ini"}});
    ASSERT_TRUE(Startup()->smartRepair && LoadBaseConfig() && LoadDeviceConfiguration());
    services.Start();

    std::size_t scans = 0;
    for (int run = 0; run < 2; ++run) {
        TheDAManager().AutoStartProjectList();
        ASSERT_EQ(TheEngine().GetProjectCount(), 1);
        const std::shared_ptr<CProject> project = TheEngine().RunningProjects()->front();
        ASSERT_EQ(project->channels.Count(), 8);
        const auto hasTripped = [&project] {
            const std::scoped_lock lock(ChannelAlarmLock());
            for (const ChannelAlarmInfo& alarm : project->alarms.current)
                EXPECT_EQ(alarm.channelNumber, 1);
            return !project->alarms.current.empty();
        };
        EXPECT_TRUE(WaitUntil(hasTripped, Patience));
        TheDAManager().RemoveProject(*project);
        scans += project->run.scanCount;
        DropProjectDocument(*project);
    }
    services.Stop();
    const DecodedFile file = Decode("example/Demo.dat", 6);
    EXPECT_EQ(file.fault, "");
    EXPECT_EQ(file.blocks.size(), scans);
}

} // namespace
