// The engine with its threads, on the real clock.

#include "acquisition/engine/project_control.h"
#include "acquisition/engine/zel.h"
#include "acquisition/manager/da_manager.h"
#include "automation/plugin_hooks.h"
#include "common/connector.h"
#include "config/program/config_file.h"
#include "config/startup/startup_settings.h"
#include "devices/core/config/device_config_file.h"
#include "devices/core/connection/polling_wait.h"
#include "project/change/project_copy.h"
#include "project/change/take_over.h"
#include "project/math/math_preparation.h"
#include "project/model/open_projects.h"
#include "project/model/project_locks.h"
#include "project/model/state/project_alarms.h"
#include "project/runtime/project_jobs.h"
#include "project/scan/scan_devices.h"
#include "project/scan/time_base.h"
#include "support/data_file_decoder.h"
#include "support/logged_messages.h"
#include "support/test_engine.h"
#include "support/test_project.h"

#include <QProcess>

#include <gmock/gmock.h>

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
        SetTestAlarm(project->channels[0], 0, ALARM_TYPE_H, "1").flags.Set(ALARM_FLAG_LOG);
        return project;
    }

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
    return QProcess::execute(ProgramFolderOfBuild() + "/make-example", arguments);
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
