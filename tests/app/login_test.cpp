#include "app/login/desktop_login.h"

#include "app/core/main_window.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/login/maintenance_login.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "features/alarms/logs/admin_log_file.h"
#include "features/explorer/ui/project_view.h"
#include "features/explorer/ui/pv_tree.h"
#include "features/user_admin/ui/login/dialog_update_password.h"
#include "features/user_admin/ui/login/maintenance_dialog.h"
#include "platform/process.h"
#include "support/audit_lines.h"
#include "support/test_clock.h"
#include "support/test_users.h"
#include "support/ui/login_steps.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/frame_host.h"

#include <QComboBox>
#include <QPushButton>

#include <gmock/gmock.h>

namespace {

const DialogDriver::Step AsAdministrator = LogIn("Administrator", "A1", "Boss1");
const DialogDriver::Step AsAnna = LogIn("Anna", "u7", "Secret1");

DialogDriver::Step NewPassword(const QString& password, const QString& again)
{
    return [=](QWidget& dialog) {
        Type(dialog, DialogUpdatePassword::IdNewPassword, password);
        Type(dialog, DialogUpdatePassword::IdVerification, again);
        Click(dialog, IdOk);
    };
}

void Cancel(QWidget& dialog)
{
    Click(dialog, IdCancel);
}

/// The program with nothing measuring, on a clock that stands.
class Login : public testing::Test {
protected:
    Login()
    {
        clock.emplace(GetLocalTimeSeconds() + 60); // past the delay of the start layout
        EXPECT_TRUE(QTest::qWaitFor([] { return TheCommandQueue().IsEmpty(); }, 30000));
        RemoveProject(*program.project, false);
        TheAuditTrail().SetActive(true);
    }

    void Administer(const std::function<void(UserAdministration&)>& adjust = {})
    {
        WriteTestUsers({MakeTestUser("Anna", "u7", "Secret1", {Right::LogEvent})}, adjust);
    }

    /// Lets the main tick's check run through so many seconds.
    void Idle(double seconds)
    {
        constexpr double Step = 0.25;
        for (double passed = 0; passed < seconds; passed += Step) {
            clock->Advance(Step);
            login.CheckAutomaticLogout();
        }
    }

    std::optional<TestClock> clock;
    RunningProgram program;
    DialogDriver user;
    DesktopLogin& login = dynamic_cast<DesktopLogin&>(Connected<LoginControl>());
};

TEST_F(Login, TheExplorerListsOnlyTheProjectsOfWhoIsLoggedIn)
{
    Administer();
    program.project->settings.owners.creatorName = "Bert";
    const PVTree& tree = Control<PVTree>(program.Frame(), ProjectView::IdTree);
    const auto listed = [&tree] { return tree.topLevelItem(0)->childCount(); };
    user.OnDialog(AsAnna);
    ASSERT_TRUE(login.LoginAtStart(false));
    EXPECT_EQ(listed(), 0);

    login.SaveLoginState();
    user.OnDialog(AsAdministrator);
    ASSERT_TRUE(RunCommand(Cmd::Logout));
    EXPECT_EQ(listed(), 1);
    login.RestoreLoginState(false);
    EXPECT_EQ(listed(), 0);
}

TEST_F(Login, ReturnStillLogsInAfterAClickOnCancel)
{
    Administer();
    user.OnDialog([](QWidget& dialog) { QTest::mouseClick(&Control(dialog, IdCancel), Qt::LeftButton); })
        .OnDialog([](QWidget& dialog) {
            Type(dialog, LoginDialog::IdUserId, "A1");
            Type(dialog, LoginDialog::IdPassword, "Boss1");
            Press(dialog, Qt::Key_Return);
        });
    EXPECT_TRUE(login.LoginAtStart(false));
}

TEST_F(Login, NobodyIsLockedOutWhenTheDialogNoLongerAsksForTheId)
{
    Administer([](UserAdministration& users) { users.settings.loginOptions.Set(LoginOption::LOGIN_HIDE_USER_ID); });
    for (const auto& [name, password] : {std::pair("Administrator", "Boss1"), std::pair("Anna", "Secret1")}) {
        user.OnDialog([&](QWidget& dialog) {
            EXPECT_FALSE(Control<XEdit>(dialog, LoginDialog::IdUserId).isVisible());
            Type(dialog, LoginDialog::IdUserName, name);
            Type(dialog, LoginDialog::IdPassword, password);
            Click(dialog, IdOk);
        });
        ASSERT_TRUE(login.Login({.cancelAllowed = true}));
        EXPECT_EQ(GetCurrentUserName(), name);
    }
    EnsureDayCodePrefix();
    const MaintenanceSettings maintenance = Settings()->maintenance;
    user.OnDialog([&](QWidget& dialog) {
        Type(dialog, LoginDialog::IdUserName, maintenance.loginName);
        EXPECT_TRUE(Control<XEdit>(dialog, LoginDialog::IdUserId).isVisible());
        Type(dialog, LoginDialog::IdUserId, maintenance.loginCode);
        Type(dialog, LoginDialog::IdPassword, MakeDayCode(maintenance.dayCodePrefix, GetLocalTimeSeconds()));
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(login.Login({.cancelAllowed = true}));
}

TEST_F(Login, CommandsFollowWhoIsLoggedIn)
{
    Administer();
    user.OnDialog(Cancel);
    EXPECT_FALSE(login.LoginAtStart(true));

    user.OnDialog(Cancel).OnDialog([](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, LoginDialog::IdUserName), "Administrator");
        EXPECT_EQ(Control<QComboBox>(dialog, LoginDialog::IdUserName).itemText(1), "Anna");
        AsAdministrator(dialog);
    });
    ASSERT_TRUE(login.LoginAtStart(false));
    EXPECT_TRUE(IsEnabled(Cmd::DAManager));
    EXPECT_FALSE(IsEnabled(Cmd::ChangePassword));

    user.OnDialog(AsAnna);
    ASSERT_TRUE(RunCommand(Cmd::Logout));
    EXPECT_TRUE(program.Frame().windowTitle().contains("(Anna)"));
    EXPECT_FALSE(IsEnabled(Cmd::DAManager));
    for (const bool onBackup : {true, false}) {
        SetUseBackupUserFile(onBackup);
        EXPECT_NE(IsEnabled(Cmd::ChangePassword), onBackup);
    }
    for (const bool byDirectory : {true, false}) {
        LoginSession session = Users()->session;
        session.directoryMode = byDirectory;
        SetLoginSession(session);
        EXPECT_NE(IsEnabled(Cmd::ChangePassword), byDirectory);
    }
    EXPECT_EQ(AuditLines(AuditAction::Login).size(), 2);
    EXPECT_EQ(AuditLines(AuditAction::Logout).size(), 1);

    login.SaveLoginState();
    user.OnDialog(AsAdministrator);
    ASSERT_TRUE(login.Login({.cancelAllowed = true, .refresh = false}));
    login.RestoreLoginState(true);
    EXPECT_EQ(GetCurrentUserName(), "Anna");
    EXPECT_FALSE(HasFullAccess());

    user.OnDialog(AsAdministrator);
    WriteTestUsers({});
    login.CheckAutomaticLogout();
    EXPECT_EQ(GetCurrentUserName(), "Administrator");
}

TEST_F(Login, ThreeFailuresLockTheDialogForAMinuteAndDisableTheUser)
{
    Administer([](UserAdministration& users) {
        users.settings.disableUserOnFailedLogins = users.settings.adminLogToFile = true;
    });
    for (int attempt = 0; attempt < 3; ++attempt)
        user.OnDialog(LogIn("Anna", "u7", "guess")).OnMessage("Invalid password!");
    user.OnDialog([this](QWidget& dialog) {
            clock->Advance(20);
            dialog.close();
            Press(dialog, Qt::Key_Return);
            clock->Advance(39);
            FireTimers(dialog);
            EXPECT_TRUE(dialog.isVisible());
            EXPECT_TRUE(Control(dialog, LoginDialog::IdMessage).isVisible());
            EXPECT_FALSE(Control(dialog, LoginDialog::IdPassword).isEnabled());
            clock->Advance(1.001); // the sum may be rounded down
            FireTimers(dialog);
            EXPECT_TRUE(dialog.isVisible()) << "when it can be used again";
            AsAnna(dialog);
        })
        .OnMessage("Invalid login name or user id!")
        .OnDialog(AsAdministrator);
    ASSERT_TRUE(login.LoginAtStart(false));
    EXPECT_EQ(ReadTestFile(GetAdminLogFileName()).count(" > Too many invalid login attempts for user < Anna > !\n"), 1);
}

TEST_F(Login, AHiddenLoginStillKeepsTheUserOut)
{
    Administer();
    QPushButton button(&program.Frame());
    bool clicked = false;
    QObject::connect(&button, &QPushButton::clicked, [&] { clicked = true; });
    user.OnDialog([&](QWidget& dialog) {
            clock->Advance(31);
            FireTimers(dialog);
            EXPECT_FALSE(dialog.isVisible());
            clock->Advance(2);
            QTest::mouseClick(&button, Qt::LeftButton);
            FireTimers(dialog);
        })
        .OnDialog(AsAnna);
    ASSERT_TRUE(login.LoginAtStart(false));
    EXPECT_FALSE(clicked);
    QTest::mouseClick(&button, Qt::LeftButton);
    EXPECT_TRUE(clicked);
}

TEST_F(Login, AnOldPasswordMustBeChangedBeforeAnythingElse)
{
    Administer([](UserAdministration& users) {
        users.settings.minPasswordLength = 6;
        users.settings.loginOptions.Set(LoginOption::LOGIN_PWD_LETTERS_DIGITS);
    });
    clock->Advance(30 * SecondsPerDay + 1);
    user.OnDialog(AsAnna)
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, IdCancel).isVisible());
            dialog.close();
        })
        .OnDialog(AsAnna)
        .OnDialog([](QWidget& dialog) {
            NewPassword("abc1", "other")(dialog);
            NewPassword("Secret2", "secret2")(dialog);
            NewPassword("letters", "letters")(dialog);
        })
        .OnMessage("Password needs 6 characters!")
        .OnMessage("Passwords are not equal!")
        .OnMessage("letters and digits")
        .OnDialog(NewPassword("Secret1", "Secret1"))
        .OnMessage("has been used in the past")
        .OnDialog(NewPassword("Secret2", "Secret2"));
    ASSERT_TRUE(login.LoginAtStart(true));

    user.OnDialog(LogIn("Anna", "u7", "Secret2")).OnDialog(NewPassword("Secret3", "Secret3"));
    ASSERT_TRUE(RunCommand(Cmd::ChangePassword));
    user.OnDialog(AsAdministrator); // somebody else: nothing is changed
    ASSERT_TRUE(RunCommand(Cmd::ChangePassword));
    EXPECT_EQ(AuditLines(AuditAction::PasswordChanged).size(), 2);
    EXPECT_TRUE(CheckLogin({"Anna", "u7", "Secret3"}).IsAccepted());
}

TEST_F(Login, AnOpenConfigurationIsNotLeftToWhoeverLogsInAfterAChangeOfThePassword)
{
    UserInfo anna = MakeTestUser("Anna", "u7", "Secret1", {Right::BaseSettings});
    anna.securityLevel = SecurityLevel::SECURITY_ALL_PROJECTS;
    WriteTestUsers({anna});
    user.OnDialog(AsAnna);
    ASSERT_TRUE(login.LoginAtStart(true));
    ASSERT_TRUE(RunCommand(Cmd::ProjectConfiguration));
    user.OnMessage("Please close all configuration windows!");
    RunCommand(Cmd::ChangePassword);
    EXPECT_EQ(GetCurrentUserName(), "Anna");
}

TEST_F(Login, TheConfigurationThatADeletedUserHasOpenIsClosedBeforeTheNextLogin)
{
    UserInfo anna = MakeTestUser("Anna", "u7", "Secret1", {Right::BaseSettings});
    anna.securityLevel = SecurityLevel::SECURITY_ALL_PROJECTS;
    WriteTestUsers({anna});
    user.OnDialog(AsAnna);
    ASSERT_TRUE(login.LoginAtStart(true));
    ASSERT_TRUE(RunCommand(Cmd::ProjectConfiguration));
    program.Frame().showMinimized();
    anna.flags.Set(UserFlag::USER_DEACTIVATED);
    WriteTestUsers({anna});
    login.RequestLogout();
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(Connected<MainWindow>().FindOpenEditor(), OpenEditor::None);
        AsAdministrator(dialog);
    });
    Idle(0.5); // or he could still save it
    EXPECT_EQ(GetCurrentUserName(), "Administrator");
}

TEST_F(Login, AnIdleDesktopClosesItsEditorsAndLogsOut)
{
    Administer([](UserAdministration& users) {
        users.settings.autoLogout = true;
        users.settings.autoLogoutSeconds = 10;
    });
    user.OnDialog(AsAdministrator);
    ASSERT_TRUE(login.LoginAtStart(true));
    ASSERT_TRUE(RunCommand(Cmd::ProjectConfiguration));
    user.OnMessage("Please close all configuration windows!");
    RunCommand(Cmd::Logout);
    QWidget later;
    later.show();
    Connected<FrameHost>().RegisterWindow(later);

    Idle(9);
    QTest::keyClick(program.Frame().windowHandle(), Qt::Key_Shift);
    Idle(10);
    EXPECT_EQ(AutoLogoutState(), AutoLogout::Armed);
    Idle(4.5);
    EXPECT_EQ(AutoLogoutState(), AutoLogout::Expired);
    EXPECT_FALSE(later.isVisible());
    EXPECT_EQ(Connected<MainWindow>().FindOpenEditor(), OpenEditor::Configuration);
    Idle(4);
    EXPECT_EQ(Connected<MainWindow>().FindOpenEditor(), OpenEditor::None);
    EXPECT_EQ(GetCurrentUserName(), "Administrator");

    user.OnDialog(AsAnna);
    Idle(1);
    EXPECT_EQ(GetCurrentUserName(), "Anna");
    EXPECT_EQ(AutoLogoutState(), AutoLogout::Armed);
}

TEST_F(Login, ADialogOlderThanTheAutomaticLogoutIsNotLeftToTheNextUser)
{
    Administer();
    user.OnDialog(AsAdministrator);
    ASSERT_TRUE(login.LoginAtStart(true));
    user.OnDialog([this](QWidget& sheet) {
        Administer([](UserAdministration& users) { users.settings.autoLogout = true; });
        for (int step = 0; step < 400 && sheet.isVisible(); ++step)
            Idle(0.25);
    });
    user.OnDialog(AsAnna);
    ASSERT_TRUE(RunCommand(Cmd::ProgramSettings));
    Idle(0.25);
    EXPECT_EQ(GetCurrentUserName(), "Anna");
}

TEST_F(Login, AScreenEditorThatIsStillOpenChangesNothingForAUserWithoutTheRight)
{
    Administer();
    user.OnDialog(AsAdministrator);
    ASSERT_TRUE(login.LoginAtStart(true));
    ASSERT_TRUE(RunCommand(Cmd::ScreenEditor));
    EXPECT_TRUE(IsEnabled(Cmd::EditorSave) && IsEnabled(Cmd::EditorAddPushButton));

    user.OnDialog(AsAnna);
    ASSERT_TRUE(RunCommand(Cmd::Logout));
    for (const CommandId id : {Cmd::EditorSave, Cmd::EditorClear, Cmd::EditorAddPage, Cmd::EditorAddPushButton})
        EXPECT_FALSE(IsEnabled(id)) << id;
    EXPECT_TRUE(RunCommand(Cmd::EditorCancel));
    EXPECT_EQ(Connected<MainWindow>().FindOpenEditor(), OpenEditor::None);
}

TEST_F(Login, IsAskedForWhenAnotherInstanceHasSwitchedTheAdministrationOn)
{
    Administer();
    user.OnDialog(AsAnna);
    EXPECT_TRUE(QTest::qWaitFor([] { return GetCurrentUserName() == "Anna"; }, 30000));
}

TEST_F(Login, SingleSignOnAdmitsTheAccountOnceAndNotAfterALogout)
{
    const QString account = platform::UserName();
    WriteTestUsers({MakeTestUser(account, "u1", "Secret1")}, [](UserAdministration& users) {
        users.settings.loginOptions.Set(LoginOption::LOGIN_SINGLE_SIGN_ON);
    });
    ASSERT_TRUE(login.LoginAtStart(true));
    EXPECT_EQ(GetCurrentUserName(), account);
    user.OnDialog(LogIn(account, "u1", "")).OnMessage("Invalid password!").OnDialog(AsAdministrator);
    EXPECT_TRUE(RunCommand(Cmd::Logout));
}

TEST_F(Login, TheMaintenanceAccessIsSetAndSwitchedOffInItsDialog)
{
    Administer();
    const LoginAttempt staff{
        .name = "Fitter", .userId = "4711", .password = MakeDayCode("xyz", GetLocalTimeSeconds()), .atDesktop = true};
    user.OnDialog(AsAdministrator);
    ASSERT_TRUE(login.LoginAtStart(true));
    for (const QString name : {"Fitter", ""}) {
        user.OnDialog([&](QWidget& dialog) {
            Type(dialog, MaintenanceDialog::IdName, name);
            Type(dialog, MaintenanceDialog::IdCode, "4711");
            Type(dialog, MaintenanceDialog::IdPrefix, "xyz");
            Click(dialog, IdOk);
        });
        MaintenanceDialog().DoModal();
        ASSERT_TRUE(LoadBaseConfig());
        EXPECT_EQ(CheckLogin(staff).IsAccepted(), !name.isEmpty());
    }
    EXPECT_THAT(AuditLines(AuditAction::SettingsModified), testing::SizeIs(2));
}

} // namespace
