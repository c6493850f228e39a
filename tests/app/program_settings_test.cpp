#include "common/files/file_content.h"
#include "engine/devices/ports/port.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "support/ui/running_program.h"
#include "support/ui/user_pages.h"

namespace {

TEST(SettingsCommand, SavesAndAppliesWhileAProjectMeasures)
{
    const RunningProgram program;
    program.project->settings.sqlConnection = 0;
    DialogDriver user;
    user.OnDialog([](QWidget& sheet) {
        ChangeSettings([](BaseConfigInfo& settings) { settings.sqlConnections[0] = {true, "DSN=none"}; });
        ASSERT_TRUE(GoToPage(sheet, "DLLs"));
        EXPECT_FALSE(Control(ActivePage(sheet), 4052).isEnabled());
        EXPECT_TRUE(Control(ActivePage(sheet), 3144).isEnabled());
        ASSERT_TRUE(GoToPage(sheet, "General"));
        EXPECT_FALSE(Control(ActivePage(sheet), 2512).isEnabled());
        Click(ActivePage(sheet), 4419);
        ASSERT_TRUE(GoToPage(sheet, "Graphic"));
        Choose(ActivePage(sheet), 3053, "3");
        Click(sheet, IdOk);
    });
    ASSERT_TRUE(RunCommand(Cmd::ProgramSettings));
    EXPECT_TRUE(ThePortSwitches().noPing);
    EXPECT_TRUE(ReadFileToBuffer(GetProgramPath(ProgramPath::GlobalConfiguration)).contains("LINEWIDTH:\r\n3\r\n"));
    EXPECT_TRUE(program.project->IsMeasuring());
    EXPECT_TRUE(program.project->run.sqlActive);
}

TEST(SettingsCommand, AChangeThatOutlivesCancelStaysMarkedForTheServiceUntilItIsSaved)
{
    const RunningProgram program;
    DialogDriver user;
    user.OnDialog([](QWidget& sheet) {
            ASSERT_TRUE(GoToPage(sheet, "Web server"));
            Click(ActivePage(sheet), 3355);
            ASSERT_TRUE(GoToPage(sheet, "Cloud"));
            Click(sheet, IdCancel);
        })
        .OnDialog([](QWidget& sheet) { Click(sheet, IdOk); });
    ASSERT_TRUE(RunCommand(Cmd::ProgramSettings));
    EXPECT_TRUE(Settings()->changedMark);
    ASSERT_TRUE(RunCommand(Cmd::ProgramSettings));
    EXPECT_FALSE(Settings()->changedMark);
}

} // namespace
