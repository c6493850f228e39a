#include "engine/settings/users/user_access.h"

#include "common/strings/hex_text.h"
#include "common/system/program_state.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/project.h"
#include "engine/settings/users/users.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <QSet>
#include <gtest/gtest.h>

namespace {

using enum SecurityLevel;

UserInfo User(const QString& name, const QString& group, SecurityLevel level, const std::vector<Right>& rights)
{
    UserInfo user;
    user.loginName = name;
    user.userId = name + "-id";
    user.groupPath = "Users\1" + group + '\1';
    user.securityLevel = level;
    user.rights = rights;
    return user;
}

class UserAccess : public testing::Test, public LoginControl {
protected:
    void SetUp() override
    {
        ChangeUsers([](UserAdministration& all) {
            all.settings.administrators[0] = {"stored", "A1", "root"};
            all.users = {User("ann", "Lab", SECURITY_OWN_PROJECTS, {Right::OpenProject, AlarmGroupRight(2)}),
                         User("bob", "Lab", SECURITY_GROUP_PROJECTS, {Right::StartMeasurement}),
                         User("cid", "Mill", SECURITY_ALL_PROJECTS, {}),
                         User("dan", "Mill", SECURITY_OWN_PROJECTS, {})};
            all.ldapGroups = {{"Operators", SECURITY_GROUP_PROJECTS, {Right::StopMeasurement}, {}}};
            all.ldapUsers = {{"eve", {"OPERATORS"}}};
        });
    }

    static void LogIn(const QString& name)
    {
        SetLoginSession({.loggedIn = true, .loginName = name, .directoryUser = name == "eve"});
    }
    void RequestLogout() override { ++logouts; }

    int logouts = 0;
    Connection<LoginControl> connection{*this};
    std::shared_ptr<CProject> project = MakeProject();
};

TEST_F(UserAccess, TheDesktopUserHasHisOwnRights)
{
    EXPECT_TRUE(CheckUserRight(Right::StartMeasurement)) << "nobody is logged in yet";
    LogIn("ANN");
    EXPECT_EQ(GetCurrentUserName(), "ann");
    EXPECT_EQ(GetUserId(), "ann-id");
    EXPECT_TRUE(CheckUserRight(Right::OpenProject) && CheckUserRight(Right::Any));
    EXPECT_FALSE(CheckUserRight(Right::StartMeasurement) || HasFullAccess());
    EXPECT_TRUE(HasAnyRightOfSet(0b110));
    EXPECT_FALSE(HasAnyRightOfSet(0b011));

    project->settings.owners = {"dan", "dan-id"};
    EXPECT_FALSE(CheckUserRight(Right::OpenProject, project.get()));
    LogIn("cid");
    EXPECT_FALSE(CheckUserRight(Right::Any));
    LogIn("eve");
    EXPECT_TRUE(CheckUserRight(Right::StopMeasurement));
    EXPECT_EQ(logouts, 0);
}

TEST_F(UserAccess, ADirectoryGroupsRightHoldsOnlyInProjectsThatItMayHandle)
{
    LogIn("eve");
    project->settings.owners = {"dan", "dan-id"};
    EXPECT_FALSE(CheckUserRight(Right::StopMeasurement, project.get()));
    EXPECT_FALSE(CheckUserRight(Right::StopMeasurement, project.get(), "eve"));
    project->settings.owners.additionalOwners = {{OwnerKind::Group, "Users\1Operators\1"}};
    EXPECT_TRUE(CheckUserRight(Right::StopMeasurement, project.get()));
    EXPECT_TRUE(CheckUserRight(Right::StopMeasurement, project.get(), "eve"));
}

TEST_F(UserAccess, OthersBorrowNothingFromTheDesktop)
{
    for (const LoginSession& desktop : {LoginSession{}, LoginSession{.loggedIn = true, .administratorSlot = 0},
                                        LoginSession{.loggedIn = true, .loginName = "eve", .directoryUser = true}}) {
        SetLoginSession(desktop);
        for (const char* name : {"ann", "nobody", "", "administrator", "root"})
            EXPECT_FALSE(CheckUserRight(Right::StopMeasurement, nullptr, name)) << name;
        for (const UserCode code : {UserCode::TableUser(0), UserCode::TableUser(99), UserCode::DirectoryUser()})
            EXPECT_FALSE(CheckUserRight(Right::StopMeasurement, nullptr, code));
        EXPECT_TRUE(CheckUserRight(Right::StopMeasurement, nullptr, "eve"));
        EXPECT_TRUE(CheckUserRight(Right::StopMeasurement, nullptr, "Administrator2"));
        EXPECT_TRUE(CheckUserRight(Right::StartMeasurement, nullptr, UserCode::TableUser(1)));
    }
    EXPECT_EQ(logouts, 0);
}

TEST_F(UserAccess, ADeactivatedAccountGivesNoRightsToALoginThatAServerHasKept)
{
    ChangeUsers([](UserAdministration& all) { all.users[1].flags.Set(UserFlag::USER_DEACTIVATED); });
    EXPECT_FALSE(CheckUserRight(Right::StartMeasurement, nullptr, "bob"));
    EXPECT_FALSE(CheckUserRight(Right::StartMeasurement, nullptr, UserCode::TableUser(1)));
}

TEST_F(UserAccess, OnlyTheServiceItselfIsTheServiceUser)
{
    SetServiceMode(true);
    SetLoginSession({.loggedIn = true, .administratorSlot = 0});
    EXPECT_EQ(GetCurrentUserName(), "ZELK-Service");
    EXPECT_EQ(GetUserId(), "");
    EXPECT_TRUE(IsAdministrator() && CheckUserRight(Right::Script));
    EXPECT_FALSE(IsAdministrator("ZELK-Service") || CheckUserRight(Right::Script, nullptr, "ZELK-Service"));
}

TEST_F(UserAccess, DirectoryLoginRenamesTheAdministrators)
{
    ChangeUsers([](UserAdministration& all) { all.settings.loginOptions = LoginOption::LOGIN_LDAP; });
    SetLoginSession({.loggedIn = true, .administratorSlot = 0, .directoryMode = true});
    EXPECT_EQ(GetCurrentUserName(), "root");
    EXPECT_TRUE(IsAdministrator("root"));
    EXPECT_FALSE(IsAdministrator("Administrator"));
    SetLoginSession({.loggedIn = true, .administratorSlot = 0}); // by his own name, as the directory is away
    EXPECT_TRUE(CheckUserRight(Right::CloseProject, project.get(), GetCurrentUserName()));
    SetLoginSession({.directoryMode = true});
    EXPECT_FALSE(IsAdministrator()) << "an empty name must not match an unused slot";
}

TEST_F(UserAccess, DeniedRightsHoldEvenWithoutAdministration)
{
    ChangeUsers([](UserAdministration& all) {
        all.settings.administrators = {};
        all.deniedRights = {Right::Script};
    });
    project->settings.owners = {"dan", "dan-id"};
    EXPECT_TRUE(CheckUserRight(Right::OpenProject, project.get(), "anybody"));
    EXPECT_FALSE(CheckUserRight(Right::Script) || CheckUserRight(Right::Script, nullptr, UserCode::Administrator(0)) ||
                 CheckUserRight(Right::Script, nullptr, "anybody"));
    EXPECT_TRUE(CheckUserRight(Right::Script, nullptr, DeniedRights::Ignore));
}

TEST_F(UserAccess, ADeletedUserIsLoggedOutAndInheritsNothing)
{
    LogIn("ann");
    ChangeUsers([](UserAdministration& all) { all.users.erase(all.users.begin()); });
    EXPECT_FALSE(CheckUserRight(Right::StartMeasurement));
    EXPECT_EQ(logouts, 1);
}

TEST_F(UserAccess, OwnersDecideProjectAccess)
{
    const struct {
        ProjectOwners owners;
        const char* admitted;
    } cases[] = {
        {{}, "ann bob cid dan eve"},
        {{"ANN", "ANN-ID"}, "ann bob cid"},
        {{"ann", "other"}, "bob cid"},
        {{"Administrator", "A1"}, "cid"},
        {{"x", "", {{OwnerKind::User, "dan", ""}}}, "cid dan"},
        {{"x", "", {{OwnerKind::User, "ann", "other"}}}, "bob cid"},
        {{"x", "", {{OwnerKind::User, "unknown", ""}}}, "cid"},
        {{"x", "", {{OwnerKind::Group, "Users\1lab\1"}}}, "ann bob cid"},
        {{"x", "", {{OwnerKind::Group, "Users\1Operators\1"}}}, "cid eve"},
    };
    for (const auto& [owners, admitted] : cases) {
        QStringList names;
        for (const QString name : {"ann", "bob", "cid", "dan", "eve"}) {
            const bool byName = CheckProjectAccess(owners, name, GetUserId(name));
            LogIn(name);
            EXPECT_EQ(CheckProjectAccess(owners), byName);
            if (byName)
                names += name;
        }
        EXPECT_EQ(names.join(' '), admitted);
    }
    ChangeUsers([](UserAdministration& all) { all.ldapGroups.front().securityLevel = SECURITY_ALL_PROJECTS; });
    EXPECT_TRUE(CheckProjectAccess({"x"}, "eve", ""));
}

TEST_F(UserAccess, ProjectFilesAreJudgedByTheirHead)
{
    ScriptedPrompts prompts;
    const QString path = TestPath("p.pro");
    const auto lines = [](const QString& name, const QString& id) {
        return ScrambleToHex(name) + '\n' + ScrambleToHex(id) + '\n';
    };
    WriteTestFile(path, "banner\n#~User:\n" + lines("cid", "cid-id") + "#~ADDITIONAL USERS:\n9,1,0,0\n0,0,0\n" +
                            lines("gone", "") + "0,0,0\n" + lines("dan", "dan-id"));
    LogIn("dan");
    // A directory has names that this administration would not accept.
    for (const char* creator : {"Γιάννης", "José O'Neill"}) {
        WriteTestFile(TestPath("own.pro"), "banner\n#~User:\n" + lines(creator, ""));
        EXPECT_FALSE(CheckProjectFileAccess(TestPath("own.pro"), AccessRefusal::Silent)) << creator;
        ChangeUsers([=](UserAdministration& all) { all.ldapUsers.push_back({creator, {"Operators"}}); });
        SetLoginSession({.loggedIn = true, .loginName = creator, .directoryUser = true});
        EXPECT_TRUE(CheckProjectFileAccess(TestPath("own.pro"))) << creator;
        LogIn("dan");
    }
    EXPECT_TRUE(CheckProjectFileAccess(path));
    LogIn("ann");
    EXPECT_TRUE(CheckProjectFileAccess(TestPath("missing.pro")));
    EXPECT_FALSE(CheckProjectFileAccess(TestFolder()));
    EXPECT_FALSE(CheckProjectFileAccess(path, AccessRefusal::Silent));
    EXPECT_FALSE(CheckProjectFileAccess(path));
    EXPECT_EQ(prompts.shown, QStringList{"You have no access rights to handle this project!!!:\n" + path});

    const QByteArray text = ReadTestFile(path).toUpper();
    ProjectOwners owners;
    EXPECT_TRUE(ReadProjectUsers(text, owners));
    EXPECT_EQ(owners.additionalOwners.size(), 1U);
    ChangeUsers([](UserAdministration& all) { all.settings.administrators.front().password.clear(); });
    EXPECT_TRUE(ReadProjectUsers(text, owners));
    EXPECT_EQ(owners.additionalOwners.size(), 2U) << "a computer that knows no users takes none of them away";
}

TEST_F(UserAccess, DecisionsAreCachedPerLogin)
{
    struct Server : RemoteClient {
        std::optional<bool> answer;
        std::optional<bool> CheckRemoteProjectAccess(int, const QUuid&, const QString&, const QString&) override
        {
            return answer;
        }
    } server;
    const Connection<RemoteClient> link(server);
    const QUuid remote = QUuid::createUuid();
    project->settings.owners = {"dan", "dan-id"};

    LogIn("dan");
    EXPECT_TRUE(CheckProjectAccessCached(*project));
    EXPECT_FALSE(CheckProjectAccessCached(0, remote));
    server.answer = true;
    EXPECT_TRUE(CheckProjectAccessCached(0, remote));
    server.answer = false;
    EXPECT_TRUE(CheckProjectAccessCached(0, remote));

    LogIn("ann");
    EXPECT_FALSE(CheckProjectAccessCached(*project) || CheckProjectAccessCached(0, remote));
}

TEST(RightsCatalogue, HasEveryRightOnce)
{
    QSet<std::uint32_t> numbers;
    QSet<QString> folders;
    for (const UserRightsNameInfo& entry : UserRightsNames()) {
        numbers += static_cast<std::uint32_t>(entry.rightId);
        for (int depth = 0; depth <= entry.path.count('\\'); ++depth)
            folders += entry.path.section('\\', 0, depth);
    }
    EXPECT_EQ(UserRightsNames().size(), 174u);
    EXPECT_EQ(numbers.size(), 174);
    EXPECT_EQ(folders.size(), 27);
    EXPECT_EQ(FindRightName(Right{1025})->name, "Z");
    EXPECT_EQ(FindRightName(Right{824})->name, "Access group 5");
    EXPECT_FALSE(FindRightName(Right::RemoveBatch));
}

} // namespace
