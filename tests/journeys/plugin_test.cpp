#include "app/core/main_window.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/daf/daf_editing.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/events/event_log.h"
#include "engine/project/model/interfaces/extras_menu.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/dialogs/cursor_operations_dialog.h"
#include "features/trend/ui/window/graph_view.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/running_program.h"
#include "support/ui/script_steps.h"
#include "toolkit/menus/command_ids.h"

#include <gmock/gmock.h>

#include <QTest>

TEST(PluginJourney, ALibraryTakesPartFromTheStartToTheEnd)
{
    const QString library = STANDIN_DIR + "/libcustom.so";
    {
        const RunningProgram program;
        ScriptedPrompts user;
        CProject& project = *program.project;
        EXPECT_EQ(ScriptAnswer("SetReturnString DLLCommand(\"none\")"), "none");

        ChangeStartupSettings([&](StartupSettings& settings) { settings.customLibrary = library; });
        ChangeSettings([&](BaseConfigInfo& settings) {
            using enum DllParameterType;
            CustomDllSlot& slot = settings.dllSlots[3];
            slot = {true, library, {{"Mixed", DllReturnType::Double, {Double, Long, String, Float, Double}}}, {}};
            slot.startupEntries[0] = {true, false, "mixed", {"1.5", "-7", "up", "2.5", "3.5"}};
            slot.startupEntries[2] = {false, true, "Mixed", {"", "x", "down"}};
        });
        PluginHooks& plugin = Connected<PluginHooks>();
        plugin.LoadLibraries();
        EXPECT_TRUE(QTest::qWaitFor([] { return ScriptAnswer("SetReturnString GetOnlineData(2)") == "1202"; }, 60000));
        EXPECT_NE(ScriptAnswer("SetReturnString GetOnlineData(3)"), "1203");
        EXPECT_TRUE(QTest::qWaitFor([&] {
            const std::optional<HistoryScans> scan = CopyNewestScan(project, ScanHistory::ShortTerm);
            return scan && LoadValueSlot(scan->values.data()).Status() == ValueStatus::Error;
        })) << "what is no number must not reach the windows as one";
        EXPECT_EQ(ScriptAnswer("SetReturnString DLLCommand(ChrW(937))"), u"\u03A9");

        Connected<ExtrasMenu>().UpdateExtrasMenu();
        project.run.jobs.Set(ProjectJob::RefreshTitles);
        ASSERT_TRUE(RunCommand(Cmd::FirstMenuScript));
        EXPECT_TRUE(project.run.jobs.Has(ProjectJob::RefreshTitles)) << "the library's word is its own";
        TheDAManager().RemoveProject(project);
        EXPECT_LE(TheDAManager().Start({.project = &project, .unattended = true}), StartResult::Refused);

        // The answer asks to be called back, and that call starts the project.
        user.answers = {REQ_YES, REQ_YES};
        EXPECT_EQ(ScriptAnswer("SetReturnString DLLCommand(\"throw\") & DLLCommand(\"go\")"), "throwlater");
        EXPECT_TRUE(QTest::qWaitFor([&] { return project.IsMeasuring(); }, 60000));
        TheDAManager().RemoveProject(project);

        ChangeSettings([](BaseConfigInfo& settings) { settings.dllSlots[5] = {true, "nowhere.so", {}, {}}; });
        plugin.ReloadFunctionLibraries();
        EXPECT_EQ(user.shown.value(user.shown.size() - 1), "DLL cannot be loaded:\nnowhere.so");
    }
    EXPECT_EQ(ReadTestFile(TestPath("example/calls.txt")),
              "Mixed 15 -7 up 25 35\nStopped\nTemplate 7\nStarted 12.dat\nStopped\nMixed 0 0 down 0 0\nCleanup\n");
}

TEST(PluginJourney, ALibraryHearsOfTheLifeOfAProject)
{
    const RunningProgram program;
    ScriptedPrompts answers;
    CProject& project = *program.project;
    project.settings.customMode = 42;
    project.edit.controlOptions.Set(ControlOption::PluginButtons);
    ChangeStartupSettings([](StartupSettings& settings) { settings.customLibrary = STANDIN_DIR + "/libwitness.so"; });
    Connected<PluginHooks>().LoadLibraries();
    AddEventLogEntry(project, "Door open");
    const auto openConfiguration = [&]() -> QWidget& {
        Connected<MainWindow>().OpenConfigurationView(project);
        return *FindViews(&project, WindowKind::Configuration).at(0);
    };
    QWidget& configuration = openConfiguration();
    Click(configuration, ConfigView::IdFirstCustom + 1);
    Click(configuration, ConfigView::IdSave);
    TheDAManager().RemoveProject(project);

    ASSERT_TRUE(ImportDAF(project, "0,0,1,0,1,0\n\n\nCure\n1\n" + program.example.Path("Demo.dat")));
    project.settings.alarms.useDynamicAlarmFile = false;
    project.settings.autoFile = {
        .mode = AutoFileMode::Extended, .triggers = AutoFileTrigger::ScanCount, .scanLimit = 5};
    ASSERT_EQ(TheDAManager().Start({.project = &project, .unattended = true}), StartResult::Started);
    ASSERT_TRUE(QTest::qWaitFor([&] { return CopyAutoFileList(project).size() > 2; }, 60000));
    TheDAManager().RemoveProject(project);

    ScriptAnswer("ShowOfflineTrend 0, 0, \"1\", \"\", 0");
    GraphState& trend = dynamic_cast<GraphView*>(FindViews(&project, WindowKind::Graph).at(0))->State();
    for (GraphCursor& cursor : trend.cursors) {
        cursor.on = true;
        cursor.time = trend.startTime;
    }
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) { Click(dialog, static_cast<int>(CursorOperation::Plugin)); });
    ASSERT_TRUE(RunCommand(GraphCmd::CursorOperations));
    Click(openConfiguration(), ConfigView::IdAddOne);

    QStringList calls = QString(ReadTestFile(program.example.Path("witness.txt"))).split('\n', Qt::SkipEmptyParts);
    calls.sort();
    EXPECT_EQ(calls.join('\n').toStdString(), "AddEvent 42\n"
                                              "AutoFileCreated 42\n"
                                              "ChannelAlarm 42 1 0\n"
                                              "DAFCreated 42\n"
                                              "DLLAllowScan 0\n"
                                              "DLLCheckDataFile 42\n"
                                              "DLLCursorButton 42 0 12\n"
                                              "DLLDeviceInputData 0 11 1 10\n"
                                              "DLLDeviceOutputData 0 11 1 10 0 1\n"
                                              "DLLGetCursorButtonHandling 42 1\n"
                                              "DLLGetDataTime 42\n"
                                              "OnlineRecordName 42\n"
                                              "PC_ChannelAdded 42 13 1\n"
                                              "PC_CustomFunction 42 1 0 0 12\n"
                                              "ProjectConfigurationChanged 42 0 12\n"
                                              "ProjectStarted 42 12 0 -1 0 0 0\n"
                                              "ProjectStopped 42 12");
}
