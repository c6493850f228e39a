#include "engine/settings/program/config_file.h"

#include "common/files/crc_trailer.h"
#include "common/files/path_substitutions.h"
#include "common/log/log.h"
#include "common/strings/hex_text.h"
#include "common/system/program_folders.h"
#include "default_keys.h"
#include "engine/hooks/admin_log.h"
#include "engine/hooks/krs_client.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/web_notifications.h"
#include "engine/settings/program/config_keys.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/file.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <QFile>
#include <QMap>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace {

QByteArray WithTrailer(const QByteArray& text)
{
    return text + MakeCrcTrailer(text);
}

QByteArray FileText(const std::vector<DefaultKey>& keys)
{
    QByteArray text;
    for (const DefaultKey& key : keys)
        text += key.key + (key.key == "\001MESSAGEGROUPS:" ? "\n" : "\r\n") + key.value + (key.isSection ? "" : "\r\n");
    return text.replace("<work>", TestPath("work").toUtf8()).replace("<documents>", TestPath("documents").toUtf8());
}

struct Services : AdminLog, KRSClient, WebNotifications, RemoteClient {
    QStringList calls;
    bool reachable = true;

    void AddAdminLogMessage(const QString& message) override { calls += message; }
    bool Connect() override { return (calls += "connect"), reachable; }
    void Disconnect() override { calls += "disconnect"; }
    std::optional<bool> QueryUserFile() override { return true; }
    void StartWebServer() override { calls += "start web"; }
    void StopWebServer() override { calls += "stop web"; }
    bool IsServiceConnectionOpen() override { return true; }
    bool ZClientSendMessage(int connection, ZServMessage message, const RemotePayload&) override
    {
        calls += QString("%1 to %2").arg(static_cast<int>(message)).arg(connection);
        return true;
    }

    Connection<AdminLog> adminLog{*this};
    Connection<KRSClient> centralServer{*this};
    Connection<WebNotifications> web{*this};
    Connection<RemoteClient> remote{*this};
};

class ConfigFile : public testing::Test {
protected:
    void SetUp() override
    {
        WriteTestFile(TestPath("program/#zelk.ini"),
                      "#WORKDIR:\n" + TestPath("work").toUtf8() + "\n#DOCUMENTDIR:\n" + TestPath("documents").toUtf8());
        LoadStartupSettings({.programFolder = TestPath("program")});
    }

    void Load(const QByteArray& text)
    {
        WriteTestFile(path, text);
        ASSERT_TRUE(LoadBaseConfig());
    }

    const QString path = TestPath("work/program2.cfg");
    const QString previous = TestPath("work/program2.before");
    ScriptedPrompts prompts;
    Services services;
};

TEST_F(ConfigFile, FirstStartWritesEveryKeyWithItsDefault)
{
    SetTraceLevel(2);
    ASSERT_TRUE(LoadBaseConfig({}, {.firstLoad = true}));

    EXPECT_EQ(ReadTestFile(path), WithTrailer(FileText(DefaultKeys())));
    EXPECT_FALSE(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther));
    EXPECT_EQ(Settings()->version, 8);
    EXPECT_EQ(Settings()->folders.dxSetupProgram, TestPath("program/Setup programs/DX"));
    EXPECT_EQ(TraceLevel(), 2);
    EXPECT_TRUE(prompts.shown.isEmpty());
}

TEST_F(ConfigFile, ADefaultFolderKeepsLettersThatTheFileCannotHold)
{
    ProgramFolders folders = GetProgramFolders();
    folders.projects = TestPath("\u0414\u043E\u043A/Projects");
    folders.localConfig = TestPath("\u017Caneta/LocalConfigs");
    SetProgramFolders(folders);

    ASSERT_TRUE(LoadBaseConfig({}, {.firstLoad = true}));
    EXPECT_EQ(GetProgramFolders().projects, folders.projects);
    EXPECT_EQ(GetProgramFolders().localConfig, folders.localConfig);
}

// One key at a time, so that two keys bound to the same setting show up.
TEST_F(ConfigFile, EveryValueHasAPlaceOfItsOwn)
{
    const std::vector<DefaultKey> defaults = DefaultKeys();
    for (std::size_t index = 0; index < defaults.size(); ++index) {
        std::vector<DefaultKey> keys = defaults;
        QByteArray& value = keys[index].value;
        if (keys[index].isSection)
            continue;
        if (value.endsWith(".000000"))
            value = "2.500000";
        else if (value == "FFFF")
            value = ScrambleToHex(QString(200, u'ä'));
        else if (value == "100,0,0,0,0")
            value = "7,0,0,0,0";
        else if (value == "0" || value == "1" || value == "2")
            value = value == "1" ? "0" : "1";
        else
            value = QByteArray::number(value.toInt()) == value ? "9" : "other \xE4";

        BaseConfigInfo settings;
        ProgramFolders folders;
        ReadConfigText(FileText(keys), settings, folders);
        ASSERT_EQ(FormatConfigText(settings, folders), FileText(keys)) << keys[index].key.constData();
    }
}

TEST_F(ConfigFile, SectionsSurviveReadingAndWriting)
{
    const QByteArray emptyEntry = "0,30,0,0,0\n\n" + QByteArray(30, '\n');
    const QMap<QByteArray, QByteArray> values = {
        {"\001VERSION:", "8"},
        {"\001ZELKTYPE:", "1"},
        {"\001FLAGS:", "65399"},
        {"\001FLAGS2:", "123"},
        {"REPLACEMENT:", "1\r\n#C:,\\\\host\\a,b\r\n#,\r\n#Q:,R:\r\n"},
        {"ZSERVCONNECTION:", "25\r\n1,plant,2\tC:\\p\tZ:\\p\r\n" + QByteArray("0,\t\t\r\n").repeated(24)},
        {"BATCHMANAGER:", "1,0,1,0,0,0\r\nsession.bs\n"},
        {"CTSCRIPTSETTINGS:",
         "10,10,0,0,0\r\n0,0,0\na.zbs\n" + QByteArray("0,0,0\n\n").repeated(18) + "0,0,0\nz.bmp\n"},
        {"DLLS:", "8,0,0,0,0\r\n1,1,3,0,0\nlib.so\nScale\n1,2,0,0\n0\n3\n0,30,1,0,0\nScale\n1.5\n" +
                      QByteArray(29, '\n') + emptyEntry.repeated(2) +
                      ("0,0,3,0,0\n\n" + emptyEntry.repeated(3)).repeated(7)},
        {"\001MESSAGEGROUPS:", "6,1,0,0\n" + QByteArray("0,0,0\n\n\n\n").repeated(5) + "4,0,0\nhorn\na@b.c\ns.zbs\n"},
        {"\001GLOBALSCHEDULER:", "1,0\r\n1,1,0,0\nSMSIP.ply\n\n\n3,0,0,0,0,0\n1,2,3,4,5,0,0,0,0,0\n" +
                                     QByteArray("0,1,0,0,0,0,0,0,0,0\n").repeated(2) + "1,0,2,0,0,0,0\n"},
        {"\001ZSERV_SEARCHPATHES:", "3,0\r\na;b\n\nc\n"},
        {"\001CWL_SEARCHPATHES:", "2,0\r\none\ntwo\n"},
        {"\001LOGNUMBERS:", "1,3,888\r\n"},
        {"\001CLOUDCONNECTION:", "3\r\n0,\r\n1,https://a/b,c\r\n0,\r\n"},
        {"\001SQLCONNECTION:", "3\r\n1,0,0,0\r\nDSN=x;PWD=y\r\n0,0,0,0\r\n\r\n0,0,0,0\r\n\r\n"},
    };
    std::vector<DefaultKey> keys = DefaultKeys();
    for (DefaultKey& key : keys)
        key.value = values.value(key.key, key.value);
    Load(WithTrailer(FileText(keys)));
    ASSERT_TRUE(LoadBaseConfig());

    const auto settings = Settings();
    EXPECT_EQ(settings->remote.connections[0].computer, "plant,2");
    EXPECT_EQ(settings->remote.connections[0].replacementPath, "Z:\\p");
    EXPECT_EQ(settings->userToolbar.images[9], "z.bmp");
    EXPECT_EQ(settings->dllSlots[0].functions.at(0).parameterTypes.at(1), DllParameterType::String);
    EXPECT_TRUE(settings->dllSlots[0].startupEntries[0].runAtShutdown);
    EXPECT_EQ(settings->messages.groups[5].email, "a@b.c");
    EXPECT_EQ(settings->globalSchedulers.at(0).schedule.intervalSeconds, 7200);
    EXPECT_FALSE(settings->alarms.askBeforeStopIfUnacknowledged);
    EXPECT_FALSE(settings->projects.markActiveLine);
    EXPECT_EQ(TraceLevel(), 1);
    EXPECT_EQ(TraceCategories(), (std::vector{1, 3, 888}));
    EXPECT_EQ(ApplyPathSubstitutions("c:\\f"), "\\\\host\\a,b\\f");

    ASSERT_TRUE(SaveBaseConfig());
    EXPECT_EQ(ReadTestFile(path), WithTrailer(FileText(keys)));
}

TEST_F(ConfigFile, ReadsOddFiles)
{
    Load("FLAGS:\n0\nSMSPORTTYPE\n3\nSMARTMENU:\n0\nDNRSENSITIVITY:\n99\nMAXHISTORY:\n-4\n\001LOGNUMBERS:\n0,2,0\n"
         "EXPORTDIR:\n\nSMSMODEM:\n" +
         QByteArray(400, 'm') + "\nZSERVCONNECTION:\n30\n" + QByteArray("1,host\n").repeated(30) +
         "\x1CLOUDCONNECTION:\n1\n1,url\nDLLS:\n2\n0,0,4,0,0\na\n" + QByteArray("1,1,0\nf\np\n").repeated(4) +
         "1,0,0\nb\n");

    const auto settings = Settings();
    EXPECT_TRUE(settings->projects.markActiveLine);
    EXPECT_EQ(settings->sms.portType, 3);
    EXPECT_EQ(settings->sms.port, 1);
    EXPECT_EQ(settings->general.menuStyle, MenuStyle::Zelk);
    EXPECT_EQ(settings->devices.errorSensitivity, 8);
    EXPECT_EQ(settings->projects.onlineHistoryScans, 1);
    EXPECT_EQ(settings->logNumbers, std::vector{2});
    EXPECT_EQ(settings->sms.modem.size(), 299);
    EXPECT_EQ(settings->remote.connections[24].computer, "host");
    EXPECT_FALSE(settings->remote.connections[24].enabled);
    EXPECT_EQ(settings->cloudConnections[0].url, "url");
    EXPECT_EQ(settings->dllSlots[1].path, "b");
    EXPECT_EQ(GetProgramFolders().exports, TestPath("documents/Export")) << "exports would land in the root folder";
    EXPECT_TRUE(prompts.shown.isEmpty());
}

TEST_F(ConfigFile, DamageIsReportedAndTheRestIsUsed)
{
    const QByteArray damaged = WithTrailer("RETRY:\r\n4\r\n").replace("\n4", "\n7");
    Load(damaged);
    EXPECT_EQ(Settings()->sms.retries, 7);
    ASSERT_EQ(prompts.shown.size(), 1);
    EXPECT_TRUE(prompts.shown[0].endsWith(" > Configuration file corrupt: " + path));
    EXPECT_GT(prompts.requests[0].options.autoCloseSeconds, 0);
    EXPECT_EQ(services.calls, prompts.shown);

    ChangeStartupSettings([](StartupSettings& startup) { startup.masterControl = true; });
    Load(damaged);
    EXPECT_EQ(prompts.shown.size(), 1);
}

TEST_F(ConfigFile, AFileWithoutTextGivesWayToTheOneBeforeIt)
{
    const QByteArray zeros(50, '\0');
    Load(zeros);
    EXPECT_EQ(prompts.shown.size(), 1) << "there is none";
    WriteTestFile(previous, WithTrailer("RETRY:\r\n7\r\n"));
    for (const QByteArray& spoilt : {zeros, QByteArray()}) {
        ChangeSettings([](BaseConfigInfo& settings) { settings.sms.retries = 1; });
        prompts.shown.clear();
        WriteTestFile(path, spoilt);
        ASSERT_TRUE(LoadBaseConfig({}, {.firstLoad = true}));
        EXPECT_EQ(Settings()->sms.retries, 7);
        ASSERT_EQ(prompts.shown.size(), 1);
        EXPECT_EQ(ReadTestFile(prompts.shown[0].section(u'\n', -1)), spoilt);
    }
}

TEST_F(ConfigFile, NoCutOrDamagedByteUpsetsTheReader)
{
    const QByteArray whole = FileText(DefaultKeys()).replace("0,0\r\n\001ZSERV_", "2147483647,0\r\n\001ZSERV_");
    for (qsizetype position = 0; position < whole.size(); ++position) {
        QByteArray damaged = whole;
        damaged[position] = position % 2 ? '9' : '\n';
        for (const QByteArray& text : {whole.first(position), damaged}) {
            BaseConfigInfo settings;
            ProgramFolders folders;
            ReadConfigText(text, settings, folders);
            ASSERT_LT(settings.globalSchedulers.size(), 200u);
        }
    }
}

TEST_F(ConfigFile, SaveKeepsThePreviousFileAndFailsWithoutLoss)
{
    ASSERT_TRUE(SaveBaseConfig());
    const QByteArray first = ReadTestFile(path);
    services.calls.clear();
    ASSERT_TRUE(SaveBaseConfig());
    EXPECT_EQ(services.calls, QStringList());
    ChangeSettings([](BaseConfigInfo& settings) { settings.sms.modem = "two\nRETRY:\n9"; });
    ASSERT_TRUE(SaveBaseConfig());
    const QByteArray second = ReadTestFile(path);
    EXPECT_EQ(ReadTestFile(previous), first);
    EXPECT_TRUE(second.contains("two RETRY: 9\r\n"));
    EXPECT_EQ(services.calls, QStringList{"145 to 25"});

    const platform::File holder(path, platform::OpenMode::Read, platform::Share::DenyWrite);
    EXPECT_FALSE(SaveBaseConfig());
    EXPECT_EQ(prompts.shown, QStringList{"Operation failed!"});
    EXPECT_EQ(ReadTestFile(path), second);
    EXPECT_EQ(ReadTestFile(previous), first);
}

TEST_F(ConfigFile, SecuritySettingsAreStoredOnlyWhenChanged)
{
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.maintenance.loginName.clear();
        settings.maintenance.accessCode = "Orchid";
        settings.email.trustedCertificateFile = "mail.pem";
    });
    ASSERT_TRUE(SaveBaseConfig());
    ChangeSettings([](BaseConfigInfo& settings) { settings = {}; });
    ASSERT_TRUE(LoadBaseConfig());

    EXPECT_EQ(Settings()->maintenance.loginName, "");
    EXPECT_EQ(Settings()->maintenance.loginCode, "513291");
    EXPECT_EQ(Settings()->maintenance.accessCode, "Orchid");
    EXPECT_EQ(Settings()->email.trustedCertificateFile, "mail.pem");
    EXPECT_FALSE(ReadTestFile(path).contains("Orchid"));
}

TEST_F(ConfigFile, RereadRestartsOnlyWhatChanged)
{
    const auto callsAfter = [this](const QByteArray& text) {
        services.calls.clear();
        Load(text);
        return services.calls.join(',');
    };
    EXPECT_EQ(callsAfter("RETRY:\n1\n"), "");
    EXPECT_EQ(callsAfter("\001WEBACTIVE:\n1\n"), "stop web,start web");
    EXPECT_EQ(callsAfter("USEKRS:\n1\n\001WEBPORT:\n81\n"), "disconnect,connect,stop web,start web");
    services.reachable = false;
    EXPECT_EQ(callsAfter("\001KRSPORT:\n1\n\001WEBPORT:\n82\n"), "disconnect,connect");
    EXPECT_EQ(callsAfter("USEKRS:\n0\n\001WEBACTIVE:\n0\n"), "disconnect,stop web");
}

TEST_F(ConfigFile, LibrariesHaveAFileOfTheirOwn)
{
    CustomDllSlots libraries;
    libraries[7] = {true, "lib.so", {{"Scale", DllReturnType::Double, {DllParameterType::Float}}}, {}};
    const QByteArray good = WithTrailer(FormatDllSection(libraries));
    const QString file = TestPath("libraries.dex");
    for (const QByteArray& bad : {QByteArray(good).replace("lib", "lob"), WithTrailer("OTHER:\n8\n"), QByteArray()}) {
        WriteTestFile(file, bad);
        EXPECT_FALSE(LoadDllSection(file));
        EXPECT_TRUE(Settings()->dllSlots == CustomDllSlots());
    }
    WriteTestFile(file, good);
    EXPECT_TRUE(LoadDllSection(file));
    EXPECT_TRUE(Settings()->dllSlots == libraries);
}

TEST(ProgramSettings, ReplacementPairsActOneAfterTheOther)
{
    ProgramFolders folders;
    folders.replacements = {{{"C:", "\\\\host\\share"}, {"", "never"}, {"\\\\HOST\\SHARE", "Z:"}}};
    SetProgramFolders(folders);
    EXPECT_EQ(ApplyPathSubstitutions("c:\\a.mat"), "c:\\a.mat");

    folders.useReplacements = true;
    SetProgramFolders(folders);
    EXPECT_EQ(ApplyPathSubstitutions("c:\\a.mat"), "Z:\\a.mat");
    EXPECT_EQ(ApplyPathSubstitutions("C"), "C");

    folders.replacements = {{{"/plant", "/mnt/Plant"}}};
    SetProgramFolders(folders);
    for (const char* path : {"/plant/a.mat", "/mnt/plant/a.mat"})
        EXPECT_EQ(ApplyPathSubstitutions(path).toLower(), "/mnt/plant/a.mat");

    folders.replacements = {{{"/srv", "/srv/plant"}}};
    SetProgramFolders(folders);
    EXPECT_EQ(ApplyPathSubstitutions("/srv/plants/a.mat"), "/srv/plant/plants/a.mat");
}

TEST(ProgramSettings, SnapshotsAreWholeAndNoChangeIsLost)
{
    constexpr int Changes = 300;
    std::atomic<bool> torn = false;
    const auto work = [&torn] {
        for (int count = 0; count < Changes; ++count) {
            const auto held = Settings();
            ChangeSettings(
                [](BaseConfigInfo& settings) { settings.ecs.script = QString::number(++settings.ecs.commandLength); });
            if (held->ecs.script.toInt() != held->ecs.commandLength)
                torn = true;
        }
    };
    {
        const std::jthread first(work);
        const std::jthread second(work);
    }
    EXPECT_FALSE(torn);
    EXPECT_EQ(Settings()->ecs.commandLength, 2 * Changes);
}

} // namespace
