#include "common/files/file_content.h"
#include "engine/devices/ports/port.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "support/ui/running_program.h"
#include "support/ui/user_pages.h"
#include "toolkit/dialogs/auto_logout.h"

#include <QScopeGuard>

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

TEST(SettingsCommand, AChangeThatOutlivesTheAutomaticLogoutIsSaved)
{
    const RunningProgram program;
    const auto restored = qScopeGuard([] { AutoLogoutState() = AutoLogout::Off; });
    AutoLogoutState() = AutoLogout::Armed;
    const bool before = Settings()->devices.autoSetTime;
    DialogDriver user;
    user.OnDialog([](QWidget& sheet) {
        ASSERT_TRUE(GoToPage(sheet, "General"));
        Click(ActivePage(sheet), 3662);
        ASSERT_TRUE(GoToPage(sheet, "Cloud"));
        // Once the audit trail has recorded a change, only the logout can still cancel.
        EXPECT_FALSE(Control(sheet, IdCancel).isEnabled());
        AutoLogoutState() = AutoLogout::Expired;
        FireTimers(sheet);
        AutoLogoutState() = AutoLogout::Armed;
    });
    ASSERT_TRUE(RunCommand(Cmd::ProgramSettings));
    EXPECT_NE(Settings()->devices.autoSetTime, before);
    EXPECT_FALSE(Settings()->changedMark) << "the service has been told";
    ASSERT_TRUE(LoadBaseConfig());
    EXPECT_NE(Settings()->devices.autoSetTime, before);
}

} // namespace
