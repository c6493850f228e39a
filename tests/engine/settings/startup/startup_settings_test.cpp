#include "engine/settings/startup/startup_settings.h"

#include "common/files/crc_trailer.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/carried_work_folder.h"
#include "engine/settings/startup/instance_folders.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_keys.h"
#include "support/mounted_drive.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <QDir>
#include <QStandardPaths>
#include <QThread>
#include <gtest/gtest.h>

#include <thread>

namespace {

StartupKeys Read(const QStringList& arguments, const QByteArray& keyFile = {})
{
    StartupKeys keys;
    ReadCommandLine(arguments, keys);
    ReadKeyFile(keyFile, keys);
    return keys;
}

TEST(StartupKeys, EachArgumentStandsByItself)
{
    const QString document = "/data/" + QString(400, 'a') + "/Line-x.pro";
    const StartupKeys keys = Read({document, "-l", "-A5,30", "-C", "/opt/My lib.so", "/embedding", "--ini", "k.ini"});
    EXPECT_EQ(keys.settings.commandLineDocument, document);
    EXPECT_FALSE(keys.settings.masterControl);
    EXPECT_EQ(keys.traceLevel, 1);
    EXPECT_EQ(keys.settings.startDelaySeconds, 5);
    EXPECT_EQ(keys.settings.autostartDelaySeconds, 30);
    EXPECT_EQ(keys.settings.customLibrary, "/opt/My lib.so");
    EXPECT_TRUE(keys.settings.startedForAutomation);
    EXPECT_EQ(keys.settings.loggingFolder, "");
    EXPECT_EQ(keys.settings.keyFile, "k.ini");
    EXPECT_EQ(Read({"-A", "-", "-E"}).settings.startDelaySeconds, 1);
}

TEST(StartupKeys, KeysAddToOrReplaceSwitches)
{
    const StartupKeys keys =
        Read({"-K4", "-Z4", "-L", "-X", "-E/logs"},
             "#devicemode:\r\n1\r\n#OPTIONS:\n1\n#LOGGINGMODE:\n0\n#MASTERCONTROL:\n0\n#NOPING: 1\n\n"
             "#BISLEEP:\n30\n#GRAPHCONNECT:\n-5\n#APMSKIPTIME:\n2\n#AUTOSTARTDELAY:\n10,20-22,5000\n"
             "#NEWFONT:\n0\n#NEWFONT:\n1\n#BATCHPATH:\n/B\xC3\xA4tch\n#EXPORTHEADER:\nPlant a\nb\n3\nc\n#LOADLLP:");
    const StartupSettings& settings = keys.settings;
    EXPECT_EQ(settings.deviceMode.Raw(), 5u);
    EXPECT_EQ(settings.options.Raw(), 1u);
    EXPECT_EQ(keys.traceLevel, 1);
    EXPECT_TRUE(settings.masterControl);
    EXPECT_FALSE(keys.noPing || settings.newFonts || settings.reopenLastProject);
    EXPECT_EQ(settings.loggingFolder, "/logs");
    EXPECT_EQ(settings.batchImportSeconds, 60);
    EXPECT_EQ(settings.graphJoinFactor, 0);
    EXPECT_EQ(settings.printSkipSeconds, 172800);
    EXPECT_EQ(settings.autostartRetryDelays, (std::vector{10, 20, 21, 22}));
    EXPECT_EQ(settings.batchPath, "/B\u00E4tch");
    EXPECT_EQ(settings.exportHeaderLines, (QStringList{"PLANT A", "B"}));
    EXPECT_EQ(Read({}, "#AUTOSTARTDELAY:\n9999").settings.autostartRetryDelays, (std::vector{5, 5, 5}));
    EXPECT_EQ(Read({}, "#BATCHPATH:\nB\xE4").settings.batchPath, "B\u00E4");
}

class StartupFolders : public testing::Test {
protected:
    void Start(const QByteArray& keyFile, const QStringList& arguments = {})
    {
        WriteTestFile(program + "/#zelk.ini", keyFile);
        LoadStartupSettings({.arguments = arguments, .programFolder = program});
    }

    const QString program = TestPath("Plant");
    ScriptedPrompts prompts;
};

TEST_F(StartupFolders, DefaultToTheUsersFolders)
{
    Start("");
    const QString work = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/Plant";
    EXPECT_EQ(ApplyPathSubstitutions("($WORKDIR)"), work);
    EXPECT_EQ(QDir(work).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name).join(' '),
              "Backups BatchExternalStorage Batches DeviceDataDir FGFBackup FGFData IR LocalConfigs LogFiles Profiles "
              "Scripts Setups TEMP Templates WebServer");
    EXPECT_EQ(QDir(Startup()->documentFolder).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name).join(' '),
              "Export Import Layouts MathFiles Projects");
    EXPECT_EQ(GetProgramPath(ProgramPath::ScratchFile1), work + "/TEMP/ZELKFILE.TMP");
    EXPECT_TRUE(prompts.shown.isEmpty());
}

TEST_F(StartupFolders, FollowTheKeyFile)
{
    qputenv("PlantData", TestPath("Data").toUtf8());
    WriteTestFile(TestPath("Data/#autostart.service"), "list");
    Start("#WORKDIR:\n%PlantData%\n#DOCUMENTDIR:\n%unset%\n#TEMPDIR:\n($WORKDIR)/Backups", {"-SERVICE"});
    EXPECT_EQ(GetProgramFolders().projects, program + "/Projects");
    EXPECT_EQ(GetTempDirectory(), TestPath("Data/Backups/"));
    EXPECT_TRUE(IsServiceMode());
    EXPECT_EQ(QDir(TestPath("Data")).entryList(QDir::Files), QStringList{"#autostart.service"}) << "not yet ours";
    TakeOverAutostartLists();
    EXPECT_EQ(QDir(TestPath("Data")).entryList(QDir::Files), QStringList{"#autostart.inf"});
}

TEST_F(StartupFolders, OfTheDriveThatIsMountedLaterAreAwaited)
{
    MountedDrive drive(TestPath("nas"));
    if (!drive.IsAllowed())
        GTEST_SKIP() << "needs the right to mount";
    WriteTestFile(TestPath("nas/Data/program.cfg"), "ours");
    ASSERT_TRUE(drive.Unmount() && drive.List());
    const QByteArray keyFile = "#WORKDIR:\n" + TestPath("nas/Data").toUtf8();
    WriteTestFile(program + "/#zelk.ini", keyFile);
    prompts.cancelAtPercent = 0;
    EXPECT_FALSE(LoadStartupSettings({.programFolder = program}));
    EXPECT_TRUE(QDir(TestPath("nas")).isEmpty()) << "would count as in use without the drive";

    prompts.cancelAtPercent.reset();
    const std::jthread system([&] {
        QThread::msleep(300);
        drive.Mount();
    });
    Start(keyFile, {"-SERVICE"});
    EXPECT_TRUE(FileExists(GetProgramFolders().work + "program.cfg"));
}

TEST_F(StartupFolders, UnwritableOnesAreReportedAndUsed)
{
    const QString blocked = program + "/#zelk.ini/sub/";
    Start("#DOCUMENTDIR:\n\n#WORKDIR:\n" + blocked.toUtf8() + "\n#TEMPDIR:\n" + blocked.toUtf8());
    EXPECT_EQ(prompts.shown, (QStringList{"Cannot write working directory:\n" + blocked,
                                          "Temp directory not available or writable !!!\n" + blocked}));
    EXPECT_EQ(GetProgramFolders().work, blocked);
}

TEST_F(StartupFolders, AChosenKeyFileIsRemembered)
{
    const QByteArray folders = "#WORKDIR:\n\n#DOCUMENTDIR:\n\n";
    WriteTestFile(program + "/#zelk-b.ini", folders + "#GRAPHCONNECT:\n2");
    WriteTestFile(TestPath("own.ini"), folders + "#GRAPHCONNECT:\n3");
    Start(folders);
    EXPECT_EQ(Startup()->graphJoinFactor, 10);

    prompts.choices = {1};
    LoadStartupSettings({.programFolder = program, .chooseKeyFile = true});
    EXPECT_EQ(prompts.choicePrompts.value(0).entries, (QStringList{"STD", "-B"}));
    Start(folders);
    EXPECT_EQ(Startup()->graphJoinFactor, 2);
    Start(folders, {"--ini=" + TestPath("own.ini")});
    EXPECT_EQ(Startup()->graphJoinFactor, 3);
}

TEST_F(StartupFolders, AWorkingFolderThatWasCarriedElsewhereTakesItsListsAlong)
{
    const auto start = [this](const char* folder) {
        Start("#WORKDIR:\n" + TestPath(folder).toUtf8() + "\n#DOCUMENTDIR:\n" + TestPath("documents").toUtf8());
        FollowCarriedWorkFolder();
        ASSERT_TRUE(LoadBaseConfig({}, {.firstLoad = true}));
    };
    const QByteArray old = TestPath("old").toUtf8();
    const QByteArray carried = TestPath("new").toUtf8();
    Start("#WORKDIR:\n" + old + "\n#DOCUMENTDIR:\n" + TestPath("documents").toUtf8());
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.start.projectListFile = TestPath("old/Lists/all.prl");
        settings.folders.templates = TestPath("documents/Templates");
    });
    ASSERT_TRUE(SaveBaseConfig());
    WriteTestFile(TestPath("old/Line.pro"), "project");
    const QByteArray list = old + "/Line.pro\r\n1,0,0,0\r\n" + old + "/../other/Gone.pro\r\n0,0,0,0\r\n";
    WriteTestFile(TestPath("old/#autostart.inf"), list);
    ASSERT_TRUE(QDir().mkpath(TestPath("old/Lists")));
    ASSERT_TRUE(WriteFileWithCrc(TestPath("old/Lists/all.prl"), list, true));
    WriteTestFile(TestPath("old/Setups/locked.set"), "setup");
    const QByteArray devices = old + "/Setups/locked.set\n" + old + "/Lists\n";
    ASSERT_TRUE(WriteFileWithCrc(TestPath("old/program.cfg"), devices, true));
    start("old");
    EXPECT_EQ(ReadTestFile(TestPath("old/#autostart.inf")), list);

    ASSERT_TRUE(QDir().rename(TestPath("old"), TestPath("new")));
    start("new");
    QByteArray followed = list;
    followed.replace(old + "/Line", carried + "/Line");
    EXPECT_EQ(ReadTestFile(TestPath("new/#autostart.inf")), followed);
    EXPECT_EQ(ReadTestFile(TestPath("new/Lists/all.prl")), followed + MakeCrcTrailer(followed));
    EXPECT_TRUE(
        ReadTestFile(TestPath("new/program.cfg")).startsWith(carried + "/Setups/locked.set\n" + old + "/Lists\n"))
        << "a device goes on reading the folder that others write into";
    EXPECT_EQ(Settings()->start.projectListFile, TestPath("new/Lists/all.prl"));
    EXPECT_EQ(Settings()->folders.templates, TestPath("documents/Templates"));
    EXPECT_TRUE(Settings()->web.rootFolder.startsWith(TestPath("new/")));
    EXPECT_EQ(GetProgramFolders().batchSessions, TestPath("new"));
    EXPECT_TRUE(prompts.shown.isEmpty());
}

TEST_F(StartupFolders, FoldersThatTheUserKeepsElsewhereStayThere)
{
    const QByteArray keys = "#WORKDIR:\n" + TestPath("work").toUtf8() + "\n#DOCUMENTDIR:\n" + TestPath("doc").toUtf8();
    const auto restart = [&] {
        Start(keys);
        FollowCarriedWorkFolder();
        ASSERT_TRUE(LoadBaseConfig({}, {.firstLoad = true}));
    };
    const QString drive = TestPath("drive");
    const auto elsewhere = [&](const char* folder) { return JoinPath(drive, folder); };
    restart();
    ProgramFolders folders = GetProgramFolders();
    folders.batches = elsewhere("Batches");
    folders.setups = elsewhere("Setups");
    folders.scripts = elsewhere("Scripts");
    SetProgramFolders(folders);
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.web.rootFolder = elsewhere("WebServer");
        settings.folders.templates = elsewhere("Templates");
        settings.folders.batchExternalStorage = elsewhere("BatchExternalStorage");
    });
    ASSERT_TRUE(SaveBaseConfig());
    restart(); // while the drive is away
    EXPECT_EQ(Settings()->web.rootFolder, elsewhere("WebServer"));
    EXPECT_EQ(GetProgramFolders().scripts, elsewhere("Scripts"));

    folders.localConfig = elsewhere("LocalConfigs");
    folders.batchSessions = folders.batchDatabase = drive;
    SetProgramFolders(folders);
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.gapFilling.importFolder = elsewhere("FGFData");
        settings.gapFilling.backupFolder = elsewhere("FGFBackup");
    });
    ASSERT_TRUE(SaveBaseConfig());
    ASSERT_TRUE(QDir().mkpath(elsewhere("WebServer")));
    restart();
    EXPECT_EQ(Settings()->web.rootFolder, elsewhere("WebServer"));
    EXPECT_EQ(GetProgramFolders().batchSessions, drive);
}

} // namespace
