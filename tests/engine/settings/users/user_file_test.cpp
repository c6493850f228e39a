#include "engine/settings/users/user_file.h"

#include "common/files/crc_trailer.h"
#include "common/strings/hex_text.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "engine/hooks/krs_client.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/passwords.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/user_file_format.h"
#include "platform/file.h"
#include "platform/lock_file.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <QFile>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace {

// PBKDF2-HMAC-SHA256 of "passwd" with the salt "salt" and one iteration, from RFC 7914.
const QString KnownHash = "{PBKDF2-SHA256}1$73616c74$55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc";

QByteArray Secret(const QString& text)
{
    return ScrambleToHex(text) + "\r\n";
}

QByteArray WithTrailer(const QByteArray& text)
{
    return text + MakeCrcTrailer(text);
}

QByteArray SampleText(const QString& password = KnownHash)
{
    const QString longLogin(100, 'x');
    return "LOGINUSERS:\r\n6,1,90,1,300,1,0,1,7,1,3,1,529,0,0,0\r\nboss@plant\r\n" + Secret(password) + Secret("A1") +
           Secret("") + Secret("") + Secret("") + Secret("") + Secret("secret") +
           "12345678-9a-bc-1-2-3-4-5-6-7-f8\r\n" +
           Secret("dc\t" + longLogin + "\t" + longLogin + "\t" + longLogin + "\t636,1,0,0\tbind\tpw\tdc=plant\t") +
           "\r\nUsers\r\n-1\r\n#UserGroup A\r\n" + Secret("J\u00FCrgen") + Secret("7") + Secret(password) +
           "shift-1\r\n5,10,ff,1,20,1\r\n2\r\n0070\r\n03e8\r\n16.500000,255.000000,0,0,0,0,0\r\nfolder\r\n\r\n\r\n\r\n\r\n"
           "-1\r\n#USERGROUPEND\r\nEmpty\r\n-1\r\n#USERGROUPEND\r\n#USERGROUPEND\r\n\r\n"
           "\001LDAPGROUPS:\r\n1,0,0,0\r\nOperators\n2,1,0,0\r\n0195\r\n\r\nname\r\n\r\n\r\n\r\n\r\n\r\n";
}

class UserFile : public testing::Test {
protected:
    void SetUp() override
    {
        ProgramFolders folders;
        folders.work = TestFolder();
        SetProgramFolders(folders);
        WriteTestFile(path, sample);
    }

    const QString path = TestPath("#user.inf");
    const QString backup = TestPath("#user.bak");
    const QString history = TestPath("#user.his");
    const QByteArray sample = WithTrailer(SampleText());
    ScriptedPrompts prompts;
};

TEST_F(UserFile, IsReadAndWrittenByteForByte)
{
    ASSERT_EQ(ReadUserFile(), UserFileResult::Read);
    EXPECT_EQ(ReadTestFile(backup), sample);

    const auto users = Users();
    EXPECT_EQ(users->settings.passwordRenewalDays, 90);
    EXPECT_EQ(users->settings.autoLogoutSeconds, 300);
    EXPECT_TRUE(users->settings.loginOptions.Has(LoginOption::LOGIN_LDAP));
    EXPECT_EQ(users->settings.administrators[2].ldapLogin.size(), 100);
    EXPECT_EQ(users->settings.ldapBaseDn, "dc=plant");
    EXPECT_EQ(users->UserGroupPaths(), (QStringList{"Users\1", "Users\1#UserGroup A\1", "Users\1Empty\1"}));
    const UserInfo* user = users->UserNamed("J\u00DCRGEN");
    ASSERT_TRUE(user);
    EXPECT_EQ(GroupPathToText(user->groupPath), "Users\\#UserGroup A");
    EXPECT_EQ(user->passwordChangedTime, 16.5);
    EXPECT_EQ(user->securityLevel, SecurityLevel::SECURITY_GROUP_PROJECTS);
    EXPECT_EQ(user->rights, (std::vector{Right::RemoveBatch, AlarmGroupRight(0)}));
    EXPECT_EQ(users->ldapGroups.at(0).rights, std::vector{Right::StartMeasurement});
    EXPECT_TRUE(users->hasUserFilters);

    QFile::remove(path);
    ASSERT_TRUE(WriteUserFile());
    EXPECT_EQ(ReadTestFile(path), sample);
    for (const QString& file : {path, backup})
        EXPECT_FALSE(QFile::permissions(file) & (QFile::ReadGroup | QFile::ReadOther));
}

TEST_F(UserFile, ACutOrDamagedFileChangesNothing)
{
    ASSERT_EQ(ReadUserFile(), UserFileResult::Read);
    const UserFileContent good = *Users();
    // The CRC covers neither the trailer's own padding nor its line end.
    const qsizetype covered = sample.size() - CrcTrailerSize;
    for (qsizetype position = 0; position < covered; ++position) {
        QByteArray damaged = sample;
        damaged[position] = static_cast<char>(damaged[position] ^ 0x09);
        for (const QByteArray& bytes : {sample.first(position), damaged}) {
            WriteTestFile(path, bytes);
            ASSERT_EQ(ReadUserFile({.quiet = true}), UserFileResult::Failed) << position;
            UserFileContent salvaged;
            ParseUserFile(bytes, salvaged);
        }
    }
    EXPECT_TRUE(prompts.shown.isEmpty());
    EXPECT_EQ(ReadUserFile(), UserFileResult::Failed);
    EXPECT_EQ(prompts.shown, QStringList{"User login file corrupt!!!"});
    EXPECT_TRUE(good == *Users());
    EXPECT_EQ(ReadTestFile(backup), sample);
}

TEST_F(UserFile, MasterControlReadsADamagedFileButDoesNotBackItUp)
{
    ChangeStartupSettings([](StartupSettings& startup) { startup.masterControl = true; });
    WriteTestFile(path, QByteArray(sample).replace("boss", "bass"));
    EXPECT_EQ(ReadUserFile(), UserFileResult::Read);
    EXPECT_EQ(Users()->settings.adminEmailAddress, "bass@plant");
    EXPECT_FALSE(QFile::exists(backup));
}

TEST(UserFileFormat, CountsFromTheFileAreBounded)
{
    UserFileContent content;
    const QByteArray fiveSlots = "LOGINUSERS:\n0,0,1,1,2,0,0,0,0,0,5,1,0\n\n" +
                                 (Secret("p") + Secret("i")).repeated(5) + Secret("bad") + "\n" +
                                 Secret("dc\ta\tb\tc\td\te\t389,0\tl\tp\tbase");
    ASSERT_TRUE(ParseUserFile(fiveSlots, content));
    EXPECT_EQ(content.settings.inadmissiblePasswords, QStringList{"bad"});
    EXPECT_EQ(content.settings.ldapPort, 389);
    EXPECT_EQ(content.settings.autoLogoutSeconds, 10);

    const QByteArray withGroups = "LOGINUSERS:\n0,0,1,1,2,0,0,1,0,0,1,0,0\n\n\n\n\n\n\n";
    EXPECT_FALSE(ParseUserFile("LOGINUSERS:\n0,0,1,1,2,0,0,0,0,0,2000000000,2000000000,0\n\n", content));
    EXPECT_FALSE(ParseUserFile(withGroups + QByteArray("g\n-1\n").repeated(100'000), content));
    EXPECT_FALSE(ParseUserFile(SampleText().replace("\r\n2\r\n0070", "\r\n2000000000\r\n0070"), content));
}

TEST_F(UserFile, ReadablePasswordsAreHashedAtTheNextWrite)
{
    WriteTestFile(path, WithTrailer(SampleText("Old1")));
    WriteTestFile(history, "ZELK User history file\n41\r\n\r\n4F6C6431\r\n#~END\n");
    ASSERT_EQ(ReadUserFile(), UserFileResult::Read);
    EXPECT_TRUE(PasswordMatches(Users()->users[0].password, "Old1"));
    EXPECT_TRUE(HistoryPasswordMatches(Users()->userHistory.at(0).password, "OLD1"));

    ASSERT_TRUE(WriteUserFile());
    ASSERT_EQ(ReadUserFile(), UserFileResult::Read);
    const auto users = Users();
    const QString stored = users->users[0].password;
    EXPECT_TRUE(PasswordMatches(stored, "Old1"));
    EXPECT_FALSE(PasswordMatches(stored, "old1"));
    EXPECT_NE(stored, users->settings.administrators[0].password);
    EXPECT_EQ(users->settings.administrators[1].password, "");
    EXPECT_FALSE(ReadTestFile(path).contains(Secret("Old1")));
    EXPECT_FALSE(ReadTestFile(backup).contains(Secret("Old1")));

    const QString remembered = users->userHistory.at(0).password;
    EXPECT_TRUE(IsPasswordHash(remembered) && HistoryPasswordMatches(remembered, "OLD1"));
    EXPECT_EQ(ReadTestFile(history), WithTrailer("ZELK User history file\n41\r\n\r\n" +
                                                 remembered.toLatin1().toHex().toUpper() + "\r\n#~END\n"));
}

TEST(Passwords, OnlyTheRightPasswordMatchesAHash)
{
    EXPECT_TRUE(PasswordMatches(KnownHash, "passwd"));
    EXPECT_FALSE(PasswordMatches(KnownHash, KnownHash));
    EXPECT_FALSE(PasswordMatches(KnownHash, ""));
    for (const QString& damaged :
         {KnownHash.chopped(64), KnownHash.left(15), QString(KnownHash).replace("}1", "}2000000000")})
        EXPECT_FALSE(PasswordMatches(damaged, "passwd"));
}

// Most telling in the "threads" build.
TEST_F(UserFile, WorkersNeverSeeAHalfReadTableOrHalfReadSettings)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.general.windowLayoutSearchPaths << "server"; });
    ASSERT_TRUE(SaveBaseConfig());
    ASSERT_EQ(ReadUserFile(), UserFileResult::Read);
    ChangeUsers([](UserAdministration& users) { users.users.front().flags.Clear(UserFlag::USER_DEACTIVATED); });
    ASSERT_TRUE(WriteUserFile());

    const QString user = "J\u00FCrgen";
    std::atomic<int> passes = 0;
    std::atomic<bool> torn = false;
    const auto work = [&](const std::stop_token& stop) {
        for (; !stop.stop_requested(); ++passes) {
            const bool whole = CheckUserRight(AlarmGroupRight(0), nullptr, user) &&
                               CheckUserRight(Right::StopMeasurement) && GetUserId(user) == "7" &&
                               UserFilePath() == path &&
                               Settings()->general.windowLayoutSearchPaths == QStringList{"server"};
            if (!whole)
                torn = true;
        }
    };
    const std::jthread first(work);
    const std::jthread second(work);
    for (int round = 0; round < 20 || passes < 100; ++round) {
        EXPECT_EQ(ReadUserFile({.lock = true}), UserFileResult::Read);
        EXPECT_TRUE(WriteUserFile());
        EXPECT_TRUE(LoadBaseConfig());
        SetLoginSession({.loggedIn = round % 2 == 0, .administratorSlot = 0});
    }
    EXPECT_FALSE(torn);
}

TEST_F(UserFile, OneEditorAtATime)
{
    platform::LockFile otherInstance;
    ASSERT_EQ(ReadUserFile({.lock = true}), UserFileResult::Read);
    EXPECT_FALSE(otherInstance.TryLock(path + ".lock"));
    ASSERT_TRUE(WriteUserFile());

    ASSERT_TRUE(otherInstance.TryLock(path + ".lock"));
    EXPECT_EQ(ReadUserFile({.lock = true}), UserFileResult::Refused);
    EXPECT_FALSE(WriteUserFile());
    EXPECT_EQ(ReadUserFile(), UserFileResult::Read);
}

TEST_F(UserFile, AFailedWriteLeavesFileAndBackup)
{
    ASSERT_EQ(ReadUserFile(), UserFileResult::Read);
    ChangeUsers([](UserAdministration& users) { users.userGroupRoot->subGroups[0].name = "#UserGroupEnd"; });
    EXPECT_FALSE(WriteUserFile());

    ChangeUsers([](UserAdministration& users) { users.userGroupRoot->subGroups[0].name = "Renamed"; });
    const platform::File holder(path, platform::OpenMode::Read, platform::Share::DenyWrite);
    EXPECT_FALSE(WriteUserFile());
    EXPECT_EQ(ReadTestFile(path), sample);
    EXPECT_EQ(ReadTestFile(backup), sample);
}

TEST_F(UserFile, TheServiceIgnoresTheAutomaticLogoutButKeepsIt)
{
    SetServiceMode(true);
    ASSERT_EQ(ReadUserFile(), UserFileResult::Read);
    EXPECT_FALSE(Users()->settings.autoLogout);
    ASSERT_TRUE(WriteUserFile());
    EXPECT_EQ(ReadTestFile(path), sample);
}

TEST_F(UserFile, StartupFallsBackOnTheBackup)
{
    QFile::remove(path);
    EXPECT_TRUE(ReadUserFileAtStartup());
    EXPECT_FALSE(IsUserAdministrationActive());

    WriteTestFile(backup, sample);
    EXPECT_FALSE(ReadUserFileAtStartup()) << "the file was lost";
    EXPECT_EQ(prompts.shown.size(), 1);
    SetUseBackupUserFile(false);
    SetServiceMode(true);
    EXPECT_TRUE(ReadUserFileAtStartup()) << "nobody can answer the service";
    SetServiceMode(false);
    SetUseBackupUserFile(false);

    ChangeSettings([](BaseConfigInfo& settings) {
        settings.userFile.useSharedFolder = true;
        settings.userFile.sharedFolder = TestPath("unreachable");
    });
    EXPECT_FALSE(ReadUserFileAtStartup());
    EXPECT_EQ(prompts.shown.size(), 2);

    SetUseBackupUserFile(false);
    WriteTestFile(TestPath("#autostart.inf"), "x");
    EXPECT_TRUE(ReadUserFileAtStartup());
    EXPECT_EQ(prompts.shown.size(), 2);
    EXPECT_TRUE(IsUsingBackupUserFile() && IsUserAdministrationActive());

    const QString late = TestPath("unreachable/#user.inf");
    for (const QByteArray& content : {QByteArray(), sample.chopped(30), WithTrailer("another file"), sample}) {
        EXPECT_TRUE(IsUsingBackupUserFile());
        WriteTestFile(late, content);
        EXPECT_EQ(ReadUserFile(), UserFileResult::Read);
    }
    EXPECT_EQ(UserFilePath(), late);
}

TEST_F(UserFile, TheCentralServerIsAskedAndReleased)
{
    struct Server : KRSClient {
        QStringList calls;
        UserFileResult FetchUserFile(bool lock) override
        {
            calls += lock ? "reserve" : "fetch";
            WriteTestFile(TestPath("#krs_user.inf"), WithTrailer(SampleText()));
            return UserFileResult::Read;
        }
        void ReleaseUserFile() override { calls += "release"; }
    } server;
    ChangeSettings([](BaseConfigInfo& settings) { settings.userFile.useKrs = true; });
    EXPECT_EQ(ReadUserFile(), UserFileResult::Failed);

    const Connection<KRSClient> connection(server);
    ASSERT_EQ(ReadUserFile({.lock = true}), UserFileResult::Read);
    EXPECT_FALSE(WriteUserFile()) << "the server did not take the file";
    EXPECT_EQ(server.calls, (QStringList{"reserve", "release"}));
}

} // namespace
