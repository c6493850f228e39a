#include "app/core/main_window.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "support/scripted_prompts.h"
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

        Connected<MainWindow>().UpdateExtrasMenu();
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
