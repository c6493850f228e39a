#include "support/ui/user_pages.h"

#include "common/log/log.h"
#include "engine/hooks/krs_client.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/passwords.h"
#include "features/user_admin/ui/users/admin_dialogs.h"
#include "features/user_admin/ui/users/admin_page.h"
#include "features/user_admin/ui/users/password_page.h"
#include "platform/lock_file.h"
#include "support/scripted_prompts.h"
#include "support/ui/login_steps.h"

#include <QDir>

using testing::ElementsAre;

namespace {

using Admin = ConfigAdminPage;

void TypeAdministrator(QWidget& page, int slot, const QString& password, const QString& again)
{
    Type(page, Admin::IdPassword + slot, password);
    Type(page, Admin::IdVerification + slot, again);
}

TEST_F(UserPages, AdministratorPasswordsAreCheckedBeforeAnythingIsStored)
{
    const UserFileContent before = StoredUsers();
    const ConfigSheetOutcome outcome = RunSheet("Admin", [&](QWidget& sheet) {
        QWidget& page = ActivePage(sheet);
        Click(page, Admin::IdLettersDigits);
        for (const auto& [password, again, message] : std::vector<std::array<const char*, 3>>{
                 {"LongEnough1", "longenough1", "Administrator1: Passwords are not equal!"},
                 {"Short12", "Short12", "Administrator1: The administrator password must be at least 8"},
                 {"OnlyLetters", "OnlyLetters", "Administrator1: Invalid character"},
                 {"", "", "The administrator password must be at least 8"}}) {
            TypeAdministrator(page, 0, password, again);
            user.OnMessage(message);
            Click(sheet, IdOk);
        }
        TypeAdministrator(page, 0, "LongEnough1", "LongEnough1");
        Click(page, Admin::IdAutoLogout);
        Type(page, Admin::IdEmailAddress, "boss@plant.example;no@body");
        user.OnMessage("Email syntax error: no@body");
        Click(sheet, IdOk);
        EXPECT_EQ(StoredUsers(), before);
        EXPECT_EQ(Users()->settings, before.settings);
        Type(page, Admin::IdEmailAddress, "");
        ASSERT_TRUE(GoToPage(sheet, "Passwords"));
        EXPECT_TRUE(PasswordMatches(StoredUsers().settings.administrators[0].password, "LongEnough1"));

        ASSERT_TRUE(GoToPage(sheet, "Admin"));
        TypeAdministrator(page, 0, "LONGENOUGH1", "LONGENOUGH1");
        user.OnMessage("has been used in the past");
        Click(sheet, IdOk);
        TypeAdministrator(page, 0, "LongEnough1", "LongEnough1");
        Click(sheet, IdOk);
    });
    EXPECT_TRUE(outcome.administrationChanged);
    EXPECT_THAT(SettingsAudit(), ElementsAre("Admininstrator password changed", "Auto logout: On, 60s (Off, 60s)",
                                             "Password characters: UpperLower: Off (Off) AlphaNumeric: On (Off)"));
}

TEST_F(UserPages, AdminSettingsAreMergedIntoTheFileAsItIsNow)
{
    const ConfigSheetOutcome outcome = RunSheet("Admin", [&](QWidget& sheet) {
        QWidget& page = ActivePage(sheet);
        EditAsAnotherInstance([](UserFileContent& file) {
            file.users[1].comment = "from elsewhere";
            file.settings.autoLogoutSeconds = 77;
            file.settings.loginOptions.Set(LoginOption::LOGIN_WINDOWS_USER);
            file.settings.inadmissiblePasswords = {"keep", "old"};
        });
        Choose(page, Admin::IdMinPasswordLength, "6");
        Type(page, Admin::IdInadmissiblePasswords, "keep;new");
        Type(page, Admin::IdUserId, "A2");
        for (const int id : {Admin::IdRenewNever, Admin::IdLogToFile, Admin::IdHideUserId, Admin::IdSingleSignOn})
            Click(page, id);
        {
            platform::LockFile other;
            ASSERT_TRUE(other.TryLock(UserFilePath() + ".lock"));
            user.OnDialog(PressButton("Back"));
            Click(sheet, IdOk);
        }
        Click(sheet, IdOk);
    });
    const UserFileContent stored = StoredUsers();
    EXPECT_EQ(stored.users[1].comment, "from elsewhere");
    EXPECT_EQ(stored.settings.autoLogoutSeconds, 77);
    EXPECT_EQ(stored.settings.loginOptions.Raw(), 0x320u);
    EXPECT_TRUE(PasswordMatches(stored.settings.administrators[0].password, "Boss1"));
    EXPECT_EQ(Users()->userHistory.at(0).userId, "A2");
    EXPECT_FALSE(outcome.administrationChanged);
    EXPECT_THAT(SettingsAudit(),
                ElementsAre("Password minimum size: 6 (0)", "Password renewal: Off, 30 days (On, 30 days)",
                            "Invalid login attempts: Logging: On Email: Off Address:  (Off, Off, )",
                            "(Admin) Disable user: Off (Off) Hide names: Off (Off) Hide user id: On (Off)",
                            "Single sign on changed: On (Off)", "Inadmissable passwords: +new;-old"));
}

TEST_F(UserPages, DirectorySettingsNeedAnAdministratorsPassword)
{
    using Ldap = DialogAdminLDAP;
    Ldap dialog(false);
    user.OnDialog([&](QWidget&) {
        EXPECT_FALSE(Control(dialog, Ldap::IdServer).isEnabled());
        Click(dialog, Ldap::IdByDirectory);
        Type(dialog, Ldap::IdServer, "127.0.0.1");
        EXPECT_TRUE(Control<QAbstractButton>(dialog, Ldap::IdTls).isChecked());
        Click(dialog, Ldap::IdTls);
        user.OnMessage("unencrypted", IdCancel);
        Click(dialog, IdOk);
        Click(dialog, Ldap::IdSsl);
        Type(dialog, Ldap::IdAdministratorLogin + 1, "chief");
        for (const auto& [name, id, password] : std::vector<std::array<const char*, 3>>{
                 {"Administrator", "A1", "wrong"}, {"Administrator2", "", ""}, {"Anna", "u7", "Secret1"}}) {
            user.OnDialog(LogIn(name, id, password)).OnMessage("not an administrator login");
            Click(dialog, IdOk);
            EXPECT_EQ(Users()->settings.loginOptions.Raw(), 0u);
        }
        EditAsAnotherInstance([](UserFileContent& file) { file.users[1].comment = "from elsewhere"; });
        user.OnDialog(LogIn("administrator", "A1", "Boss1"));
        Click(dialog, IdOk);
    });
    ASSERT_EQ(dialog.DoModal(), IdOk);
    EXPECT_TRUE(dialog.settingsChanged);
    const UserFileContent stored = StoredUsers();
    EXPECT_EQ(stored.settings.loginOptions.Raw(), 0x50u);
    EXPECT_EQ(stored.settings.ldapPort, 636);
    EXPECT_EQ(stored.users[1].comment, "from elsewhere");
    EXPECT_THAT(SettingsAudit(), ElementsAre("User verification LDAP (ZELK)",
                                             "Windows login name changed for administrator2: chief ()"));
}

TEST_F(UserPages, TheAdministrationMovesToANetworkFolderAndBack)
{
    const QString shared = TestPath("shared");
    QDir().mkpath(shared);
    const ConfigSheetOutcome outcome = RunSheet("Admin", [&](QWidget& sheet) {
        user.OnDialog([&](QWidget& dialog) {
            Click(dialog, DialogAdminKRS::IdNetworkFolder);
            Type(dialog, DialogAdminKRS::IdFolder, shared);
            user.OnMessage("will now be loaded").OnDialog(PressButton("No"));
            Click(dialog, IdOk);
            EXPECT_EQ(UserFilePath(), TestPath("#user.inf"));
            user.OnMessage("will now be loaded").OnDialog(PressButton("Yes"));
            Click(dialog, IdOk);
        });
        Click(ActivePage(sheet), Admin::IdKrsSettings);
    });
    EXPECT_TRUE(outcome.applyOnClose && outcome.administrationChanged);
    EXPECT_EQ(UserFilePath(), shared + "/#user.inf");
    EXPECT_EQ(StoredUsers().users.size(), 2u);
    EXPECT_EQ(TheAuditTrail().Folder(), shared + "/AuditTrail");

    QFile::remove(TestPath("#user.inf"));
    const QByteArray users = ReadTestFile(UserFilePath());
    QFile::remove(UserFilePath());
    EXPECT_TRUE(MoveUserFile({}).userFileMoved);
    ReloadMovedUserFile();
    EXPECT_TRUE(ReadUserFileAtStartup());
    EXPECT_FALSE(IsUserAdministrationActive());
    EXPECT_EQ(ReadTestFile(TestPath("#user.old")), users) << "the network folder may be lost";
    EXPECT_THAT(SettingsAudit(),
                ElementsAre("User administration file changed: Use network directory--> " + shared + " (Local)",
                            "User administration file changed: Local (Use network directory--> " + shared + ")"));
}

TEST_F(UserPages, TheCentralServerIsUsedOnlyOnceItAnswers)
{
    struct Server : KRSClient {
        bool Connect() override { return ++connects > 1; }
        std::optional<bool> QueryUserFile() override { return false; }
        bool SendUserFile() override { return sent = true; }

        int connects = 0;
        bool sent = false;
        Connection<KRSClient> connection{*this};
    } server;
    ScriptedPrompts prompts;
    prompts.answers = {REQ_CONFIRMED, REQ_CONFIRMED, REQ_YES};
    UserFileSettings wanted;
    wanted.useKrs = true;
    wanted.krsComputerName = "hub";

    EXPECT_TRUE(MoveUserFile(wanted).connectionFailed);
    EXPECT_FALSE(Settings()->userFile.useKrs);
    EXPECT_TRUE(MoveUserFile(wanted).userFileMoved);
    EXPECT_TRUE(server.sent);

    wanted.krsTimeoutSeconds = 9;
    const UserFileMove move = MoveUserFile(wanted);
    EXPECT_TRUE(move.accepted && !move.userFileMoved && !move.settingsChanged);
    EXPECT_EQ(server.connects, 2);
    EXPECT_EQ(Settings()->userFile.krsTimeoutSeconds, 9);
    EXPECT_THAT(SettingsAudit(), ElementsAre("User administration file changed: Use KRS on computer--> hub (Local)"));
}

TEST_F(UserPages, TheOperationModeAsksForARestartAndTheLoggingActsAtOnce)
{
    using Page = ConfigPasswordPage;
    RunSheet("Passwords", [&](QWidget& sheet) {
        QWidget& page = ActivePage(sheet);
        for (const int id : {Page::IdClient, Page::IdBatchManagerMenu, Page::IdSystemLogging})
            Click(page, id);
        Type(page, Page::IdLoggingPath, TestPath("logs"));
        Type(page, Page::IdLogNumbers, "5-7, 9");
        user.OnMessage("should be restarted");
        ASSERT_TRUE(GoToPage(sheet, "Admin"));
        ASSERT_TRUE(GoToPage(sheet, "Passwords"));
        EXPECT_EQ(TextOf(page, Page::IdLogNumbers), "5,6,7,9");
        Click(sheet, IdOk);
    });
    EXPECT_TRUE(TraceFilePath().startsWith(TestPath("logs/")));
    EXPECT_TRUE(Settings()->changedMark);
    EXPECT_THAT(SettingsAudit(), ElementsAre("ZELK type changed: Client (Server)",
                                             "(Passwords) Additional functionality: Batchmanager On (Off)"));
}

} // namespace
