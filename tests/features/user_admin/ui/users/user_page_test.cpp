#include "support/ui/user_pages.h"

#include "engine/settings/login/stored_user.h"
#include "engine/settings/users/passwords.h"
#include "platform/lock_file.h"
#include "support/file_size_limit.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"

using testing::ElementsAre;
using UserDialog = DialogUserLoginSettings;

namespace {

bool IsUserFileFree()
{
    return platform::LockFile().TryLock(UserFilePath() + ".lock");
}

void Drag(QWidget& sheet, const QString& from, const QString& to)
{
    UserTree& tree = UserTreeOf(sheet);
    tree.expandAll();
    const QPoint target = PointOf(tree, to);
    QTest::mousePress(tree.viewport(), Qt::LeftButton, {}, PointOf(tree, from));
    QMouseEvent move(QEvent::MouseMove, target, target, Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(tree.viewport(), &move);
    QTest::mouseRelease(tree.viewport(), Qt::LeftButton, {}, target);
}

void RenameGroup(QWidget& sheet, const QString& name, const QString& newName)
{
    UseMenu(sheet, name, "Rename Group...");
    auto* editor = UserTreeOf(sheet).findChild<QLineEdit*>();
    ASSERT_TRUE(editor);
    EXPECT_FALSE(GoToPage(sheet, "Admin"));
    editor->setText(newName);
    QTest::keyClick(editor, Qt::Key_Return);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::MetaCall);
    QCoreApplication::sendPostedEvents(editor, QEvent::DeferredDelete);
}

TEST_F(UserPages, OnlyTheBoxesChangeRightsAndUnknownOnesStay)
{
    RunSheet("Users", [&](QWidget& sheet) {
        EXPECT_FALSE(IsUserFileFree());
        UserFunctionTree& rights = RightsTreeOf(sheet);
        EXPECT_FALSE(rights.isEnabled());
        EXPECT_EQ(rights.findItems("", Qt::MatchContains | Qt::MatchRecursive).size(), 174 + 27);
        SelectItem(sheet, "Anna");
        TickRight(sheet, Right::StartMeasurement);
        QTest::mouseClick(rights.viewport(), Qt::LeftButton, {},
                          rights.visualItemRect(rights.ItemOf(Right::StopMeasurement)).center());
        QTest::keyClick(&rights, Qt::Key_Up);
        SelectItem(sheet, "Operators");
        TickRight(sheet, AlarmGroupRight(1));
        SelectItem(sheet, "Anna");
        TickRight(sheet, Right::LogEvent);
        Click(sheet, IdOk);
    });
    EXPECT_TRUE(IsUserFileFree());
    EXPECT_THAT(StoredUsers().users[0].rights, ElementsAre(Right::StartMeasurement, Right::RemoveBatch));
    EXPECT_THAT(StoredUsers().ldapGroups[0].rights, ElementsAre(AlarmGroupRight(1)));
    EXPECT_THAT(SettingsAudit(), ElementsAre("(Users) Access changed for user/group Anna: <Start> 1(0)",
                                             "(Users) Access changed for user/group Anna: <Log event> 0(1)",
                                             "(Users) Access changed for user/group Operators: <B> 1(0)"));
}

TEST_F(UserPages, GroupsAreInsertedMovedRenamedAndRemoved)
{
    RunSheet("Users", [&](QWidget& sheet) {
        EXPECT_THAT(UseMenu(sheet, "Operators"), ElementsAre("&Remove Group...", "Rename Group..."));
        EXPECT_THAT(UseMenu(sheet, "Lab"),
                    ElementsAre("Insert &User...", "Insert &Group...", "Rename Group...", "Copy settings to group..."));
        for (const auto& [name, refusal] :
             {std::pair("lab", "already exists"), {"a{b", "Invalid name"}, {"#USERGROUPEND", "Invalid name"}}) {
            user.OnDialog(EnterText(name)).OnMessage(refusal);
            UseMenu(sheet, "Users", "Insert &Group...");
        }
        user.OnDialog(EnterText("Audit"));
        UseMenu(sheet, "Users", "Insert LDAP-Group...");
        user.OnMessage("Remove group < Operators > ?");
        UseMenu(sheet, "Operators", "&Remove Group...");

        {
            ScriptedPrompts prompts;
            prompts.choices = {0};
            UseMenu(sheet, "Lab2", "Copy settings to group...");
        }
        Drag(sheet, "Anna", "Audit");
        Drag(sheet, "Lab2", "Lab");
        user.OnMessage("already exists");
        RenameGroup(sheet, "Lab2", "audit");
        RenameGroup(sheet, "Lab2", "Night");
        user.OnMessage("Remove user < Anna > ?");
        UseMenu(sheet, "Anna", "&Remove user");
        Click(sheet, IdOk);
    });
    EXPECT_EQ(StoredUsers(), static_cast<const UserFileContent&>(*Users()));
    EXPECT_THAT(Users()->UserGroupPaths(),
                ElementsAre("Users\1", "Users\1Lab\1", "Users\1Lab\1Night\1", "Users\1Audit\1"));
    EXPECT_EQ(GetUserGroupName("Ben"), "Users\1Lab\1Night\1");
    EXPECT_THAT(SettingsAudit(),
                ElementsAre("(Users) Access changed for user/group Ben: <Log event> 1(0)",
                            "(Users) Access changed for user/group Ben: <> 1(0)", "(Users) User/group <Anna> removed",
                            "(Users) User/group <Lab2> moved to Lab (Users)", "(Users) User/group <Audit> added",
                            "(Users) User/group <Operators> removed"));
}

TEST_F(UserPages, ChangedLoginSettingsAreAuditedAndReactivationRestartsTheAccount)
{
    EditAsAnotherInstance([](UserFileContent& file) { file.users[0].flags.Set(UserFlag::USER_DEACTIVATED); });
    const TestClock clock(2'000'000'000);
    RunSheet("Users", [&](QWidget& sheet) {
        SelectItem(sheet, "Anna");
        user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, UserDialog::IdLoginName).isEnabled());
            Type(dialog, UserDialog::IdUserId, "u9");
            TypeUserPassword(dialog, "Fresh1", "FRESH1");
            for (const int id : {+UserDialog::IdDeactivated, +UserDialog::IdMustChangePassword,
                                 +UserDialog::IdExpiresAfter, +UserDialog::IdAllProjects})
                Click(dialog, id);
            Click(dialog, IdOk);
        });
        Click(sheet, ConfigUserPage::IdSettings);
        // Confirmed as shown: the dots are no new password.
        user.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); });
        QTest::mouseDClick(UserTreeOf(sheet).viewport(), Qt::LeftButton, {}, PointOf(UserTreeOf(sheet), "Ben"));
        Click(sheet, IdOk);
    });
    const UserInfo anna = StoredUsers().users[0];
    EXPECT_TRUE(PasswordMatches(anna.password, "Fresh1"));
    EXPECT_EQ(anna.activatedTime, 2'000'000'000);
    EXPECT_EQ(anna.passwordChangedTime, 2'000'000'000);
    EXPECT_EQ(ParseUserHistory(ReadTestFile(UserHistoryFilePath())).size(), 1u);
    EXPECT_THAT(
        SettingsAudit(),
        ElementsAre("(Users) ID of user <Anna> changed: u9 (u7)", "(Users) Password for user<Anna> changed.",
                    "(Users) Expiration for user <Anna> changed: 5 days (Never)",
                    "Login settings of user <Anna> changed: Must change 1(0), Cannot change 0(0), Inactive 0(1)",
                    "Security level of user <Anna> changed: All projects (Own projects)"));
}

TEST_F(UserPages, ANewUserIsCheckedAndARefusalUsesUpNoPassword)
{
    ChangeUsers([](UserAdministration& all) { all.settings.minPasswordLength = 6; });
    UserEdits edits = UserEdits::FromCurrent();
    DialogUserLoginSettings dialog({}, edits, false);
    user.OnDialog([&](QWidget&) {
        const std::vector<std::array<const char*, 5>> refused = {
            {" ", "", "Secret1", "Secret1", "Login name is invalid!"},
            {"administrator2", "", "Secret1", "Secret1", "already exists"},
            {"ANNA ", "", "Secret1", "Secret1", "already exists"},
            {"Cleo", "", "", "", "Password needs 6 characters!"},
            {"Cleo", "", "Secret{", "Secret{", "Invalid character"},
            {"Cleo", "", "Secret1", "Secret2", "not equal"},
            {"Cleo", "u7", "Secret1", "Secret1", "Combination of User ID"}};
        for (const auto& [name, id, password, again, message] : refused) {
            Type(dialog, UserDialog::IdLoginName, name);
            Type(dialog, UserDialog::IdUserId, id);
            TypeUserPassword(dialog, password, again);
            user.OnMessage(message);
            Click(dialog, IdOk);
        }
        Type(dialog, UserDialog::IdUserId, "u1");
        Click(dialog, UserDialog::IdExpiresAfter);
        Type(dialog, UserDialog::IdExpiryDays, "0");
        user.OnMessage("between 1 and 999");
        Click(dialog, IdOk);
        Type(dialog, UserDialog::IdExpiryDays, "9");
        user.OnDialog([](QWidget& more) {
            Type(more, DialogUserLoginSettings2::IdBatch, "B*");
            Click(more, IdOk);
        });
        Click(dialog, UserDialog::IdMoreSettings);
        Click(dialog, IdOk);
    });
    ASSERT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(dialog.user.filter.filterBatch, "B*");
    ASSERT_EQ(edits.userHistory.size(), 1u);

    // Another user ID alone carries the password into the history.
    DialogUserLoginSettings again(dialog.user, edits, false);
    user.OnDialog([](QWidget& window) {
        Type(window, UserDialog::IdUserId, "u2");
        Click(window, IdOk);
    });
    again.DoModal();
    ASSERT_EQ(edits.userHistory.size(), 2u);
    EXPECT_EQ(edits.userHistory[1].userId, "u2");
    EXPECT_TRUE(HistoryPasswordMatches(edits.userHistory[1].password, "SECRET1"));
}

TEST_F(UserPages, AnotherInstancesEditsAreKeptAndItsLockIsHeeded)
{
    RunSheet("Users", [&](QWidget& sheet) {
        ASSERT_TRUE(GoToPage(sheet, "Passwords"));
        EditAsAnotherInstance([](UserFileContent& file) {
            file.ldapGroups[0].rights = {Right::Script};
            file.users[1].comment = "from elsewhere";
        });
        user.OnDialog(PressButton("Change settings"));
        ASSERT_TRUE(GoToPage(sheet, "Users"));
        SelectItem(sheet, "Anna");
        TickRight(sheet, Right::Script);
        ASSERT_TRUE(GoToPage(sheet, "Passwords"));
        EXPECT_THAT(StoredUsers().ldapGroups[0].rights, ElementsAre(Right::Script));
        EXPECT_EQ(StoredUsers().users[1].comment, "from elsewhere");

        user.OnDialog([](QWidget& request) { request.close(); });
        EXPECT_FALSE(GoToPage(sheet, "Users"));
        EXPECT_EQ(ActivePage(sheet).windowTitle(), "Passwords");

        platform::LockFile other;
        ASSERT_TRUE(other.TryLock(UserFilePath() + ".lock"));
        user.OnDialog(PressButton("Change settings")).OnMessage("User file is in use");
        ASSERT_TRUE(GoToPage(sheet, "Users"));
        EXPECT_THAT(UseMenu(sheet, "Lab"), ElementsAre());
        Drag(sheet, "Ben", "Lab");
        SelectItem(sheet, "Ben");
        TickRight(sheet, Right::Script);
        EXPECT_TRUE(UserTreeOf(sheet).edits.changeLog.isEmpty());
        EXPECT_TRUE(UserTreeOf(sheet).SelectedUser()->rights.empty());
        Click(sheet, IdOk);
    });
    EXPECT_EQ(SettingsAudit().size(), 1);
}

TEST_F(UserPages, AnAccountThatAServerDisablesMeanwhileStaysDisabled)
{
    RunSheet("Users", [&](QWidget& sheet) {
        SelectItem(sheet, "Anna");
        TickRight(sheet, Right::StartMeasurement);
        EXPECT_TRUE(DisableUser("Anna"));
        EXPECT_FALSE(IsUserFileFree());
        Click(sheet, IdOk);
    });
    EXPECT_TRUE(IsUserFileFree());
    EXPECT_TRUE(StoredUsers().users[0].flags.Has(UserFlag::USER_DEACTIVATED));
    EXPECT_THAT(SettingsAudit(), ElementsAre("(Users) Account of user <Anna> deactivated by the program.",
                                             "(Users) Access changed for user/group Anna: <Start> 1(0)"));
}

TEST_F(UserPages, CancelAndAFailedWriteChangeNothing)
{
    const UserFileContent before = *Users();
    const auto grant = [](QWidget& sheet) {
        SelectItem(sheet, "Ben");
        TickRight(sheet, Right::Script);
    };
    RunSheet("Users", [&](QWidget& sheet) {
        grant(sheet);
        Click(sheet, IdCancel);
        EXPECT_TRUE(IsUserFileFree());
    });
    RunSheet("Users", [&](QWidget& sheet) {
        grant(sheet);
        {
            const FileSizeLimit full(10);
            user.OnDialog(PressButton("Back"));
            Click(sheet, IdOk);
        }
        EXPECT_EQ(static_cast<const UserFileContent&>(*Users()), before);
        EXPECT_EQ(StoredUsers(), before);
        EXPECT_TRUE(SettingsAudit().isEmpty());
        EXPECT_FALSE(IsUserFileFree());
        Click(sheet, IdOk);
    });
    EXPECT_THAT(StoredUsers().users[1].rights, ElementsAre(Right::Script));
}

TEST_F(UserPages, WithoutTheRightOneSeesOnlyOnesOwn)
{
    answerForUsers.clear();
    SetLoginSession({.loggedIn = true, .loginName = "Anna"});
    RunSheet("Users", [&](QWidget& sheet) {
        EXPECT_EQ(UserTreeOf(sheet).topLevelItemCount(), 0);
        EXPECT_FALSE(Control(sheet, ConfigUserPage::IdSettings).isVisible());
        TickRight(sheet, Right::UserSettings);
        EXPECT_THAT(RightsTreeOf(sheet).CheckedRights({}), ElementsAre(Right::LogEvent));
        Click(sheet, IdOk);
    });

    ChangeUsers([](UserAdministration& all) {
        all.ldapUsers = {{"dora", {"operators"}}};
        all.ldapGroups.emplace_back().name = "Lab2";
    });
    SetLoginSession({.loggedIn = true, .loginName = "dora", .directoryUser = true});
    RunSheet("Users", [&](QWidget& sheet) {
        QStringList shown;
        for (QTreeWidgetItemIterator item(&UserTreeOf(sheet)); *item; ++item)
            shown += (*item)->text(0);
        EXPECT_THAT(shown, ElementsAre("Users", "Lab", "Operators"));
        Click(sheet, IdOk);
    });
}

TEST_F(UserPages, TheExportTakesTheUsersBelowTheSelectedGroup)
{
    answerForUsers = "Only display";
    RunSheet("Users", [&](QWidget& sheet) {
        EXPECT_TRUE(IsUserFileFree());
        for (const auto& [selected, names] : {std::pair("Lab", "Anna\n"), {"Users", "Anna\nBen\nOperators\n"}}) {
            SelectItem(sheet, selected);
            ScriptedPrompts prompts;
            prompts.answers = {REQ_YES};
            prompts.files = {{TestPath("users.csv")}};
            Click(ActivePage(sheet), ConfigUserPage::IdExportRights);
            EXPECT_EQ(ReadTestFile(TestPath("users.csv")), names);
        }
        Click(sheet, IdOk);
    });
}

} // namespace
