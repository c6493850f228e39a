// SIGTERM ends the program whatever it is doing, and asks nothing.

#include "app/core/shutdown.h"
#include "common/busy.h"
#include "common/connector.h"
#include "common/log/log.h"
#include "common/system/program_state.h"
#include "drivers/modbus/modbus_driver.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/print_queue.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "platform/stop_signal.h"
#include "support/modbus_server.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/printouts.h"
#include "support/ui/running_program.h"

#include <gmock/gmock.h>

#include <csignal>

namespace {

constexpr int Patience = 60000;

class ForcedStop : public testing::Test {
protected:
    ForcedStop() { platform::CatchStopSignals(); }

    static bool Ends()
    {
        return QTest::qWaitFor([] { return TheApp().Closing().IsFinished(); }, Patience);
    }

    RunningProgram program;
    ScriptedPrompts user;
};

TEST_F(ForcedStop, AFileThatCannotBeWrittenIsLoggedAndNotAskedAbout)
{
    WriteTestFile(TestPath("no-folder"), "");
    {
        const ProjectLock lock(*program.project);
        program.project->settings.secondCopy = {true, TestPath("no-folder")};
    }
    std::raise(SIGTERM);
    ASSERT_TRUE(Ends());
    EXPECT_EQ(AskQuestion("Anything else?"), REQ_CANCEL);
    EXPECT_THAT(user.shown, testing::IsEmpty());
    EXPECT_TRUE(ReadTestFile(LogFilePath()).contains("no-folder/Demo.pro"));
}

TEST_F(ForcedStop, CancelsATestSmsWhichCannotBeStartedTwice)
{
    constexpr int IdTestSms = 3516;
    ConfigSheet sheet;
    sheet.show();
    ASSERT_TRUE(sheet.SetActivePage(sheet.FindPage("SMS/Email")));
    int steps = 0;
    SetIdleCallback([&] {
        EXPECT_FALSE(Control(sheet, IdTestSms).isEnabled());
        if (++steps == 2)
            std::raise(SIGTERM);
    });
    user.inputs = {"123"};
    Click(sheet, IdTestSms); // there is no modem, and the retries would take minutes
    SetIdleCallback({});
    EXPECT_EQ(steps, 2);
    EXPECT_TRUE(Control(sheet, IdTestSms).isEnabled());
    EXPECT_TRUE(Ends());
}

TEST_F(ForcedStop, AProjectWhoseDriveHasNotComeYetIsResumedNextTime)
{
    const QString list = GetProgramPath(ProgramPath::AutostartList);
    TheDAManager().RemoveProject(*program.project);
    WriteTestFile(list, "/late-drive/Plant.pro\r\n1,0,0,0\r\n");
    ChangeSettings([](BaseConfigInfo& settings) { settings.start.autostart = true; });
    TheStartState().autostartAnswer = AutostartAnswer::Confirmed;
    TheDAManager().ResumeRunningProjects();
    std::raise(SIGTERM);
    ASSERT_TRUE(Ends());
    EXPECT_TRUE(ReadTestFile(list).contains("late-drive"));
}

TEST_F(ForcedStop, AServiceWhoseMeasurementFailsEndsToBeStartedAgainAndGoesOnThen)
{
    struct : PluginHooks {
        bool DLLAllowScan(CProject&) override { throw std::bad_alloc(); }
    } plugin;
    SetServiceMode(true);
    testing::internal::CaptureStderr();
    {
        const Connection<PluginHooks> connection(plugin);
        EXPECT_EQ(QApplication::exec(), EXIT_FAILURE);
    }
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("measurement has failed (std::bad_alloc)"));
    EXPECT_THAT(ReadTestFile(program.example.Path("#autostart.inf")).toStdString(), testing::HasSubstr("Demo.pro"));
}

TEST(ForcedStopOfAPrintout, CancelsIt)
{
    platform::CatchStopSignals();
    const RunningProgram program;
    const PdfPrinters printers;
    ASSERT_TRUE(Connected<PrintQueue>().QueueGraphicPrintJob(*program.project, {.pageCount = 10000}));
    bool stopped = false, printsOn = false;
    SetIdleCallback([&] {
        if (!printers.documents.empty() && !std::exchange(stopped, true))
            std::raise(SIGTERM);
        printsOn |= TheApp().Closing().IsFinished();
    });
    EXPECT_TRUE(QTest::qWaitFor([] { return TheApp().Closing().IsFinished(); }, Patience));
    SetIdleCallback({});
    EXPECT_TRUE(stopped);
    EXPECT_FALSE(printsOn) << "after the end";
}

TEST(ForcedStopWithOutputs, SwitchesThemOffThoughTheirDeviceIsNoLongerInUse)
{
    platform::CatchStopSignals();
    ModbusServer plant;
    const RunningProgram program("0.05", {"--modbus", QString::number(plant.Port())});
    TheDAManager().RemoveProject(*program.project);
    ModbusDriver::SettingsOf(GetDevice(0)).writeList = {{.address = 3, .outputKind = ModbusOutputKind::Coil},
                                                        {.address = 101}};
    InitDeviceIoLists();
    ASSERT_EQ(TheDAManager().Start({.project = program.project.get()}), StartResult::Started);
    Connected<AutomaticActions>().AddOutput({GetDevice(0).name + ": DO1", 3600}, true);
    EXPECT_TRUE(WriteAnalogOutputByName(GetDevice(0).name + ": AO2", 55));
    EXPECT_TRUE(QTest::qWaitFor([&] { return plant.Coil(2) && plant.Holding(100, 1)[0] == 55; }, Patience));
    TheDAManager().RemoveProject(*program.project);
    EXPECT_TRUE(plant.Coil(2)) << "the pulse goes on";

    std::raise(SIGTERM);
    ASSERT_TRUE(QTest::qWaitFor([] { return TheApp().Closing().IsFinished(); }, Patience));
    EXPECT_FALSE(plant.Coil(2));
    EXPECT_EQ(plant.Holding(100, 1)[0], 0);
}

} // namespace
