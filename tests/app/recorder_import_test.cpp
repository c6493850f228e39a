#include "app/core/queued_commands.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "common/time/time_zone.h"
#include "drivers/dx/dx_settings.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/dataops/gaps/manual_gap_filling.h"
#include "engine/project/model/open_projects.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "features/import/gaps/fgf_manager.h"
#include "platform/wait_turns.h"
#include "support/audit_lines.h"
#include "support/card_reader.h"
#include "support/recorder_files.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/running_program.h"

#include <QDirIterator>
#include <QProcess>
#include <QStandardPaths>

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class RecorderFiles : public testing::Test {
protected:
    static void Run(const QString& command)
    {
        QStringList words = QProcess::splitCommand(command);
        QProcess tool;
        tool.setWorkingDirectory(TestFolder());
        tool.start(QStandardPaths::findExecutable(words.takeFirst(), {"/usr/sbin", "/usr/bin"}), words);
        ASSERT_TRUE(tool.waitForFinished(-1) && tool.exitCode() == 0) << qPrintable(command);
    }

    /// REC01.DAT has clusters 2, 4 and 5, around NOTES.TXT.
    FileBytes MakeCard()
    {
        WriteTestFile(TestPath("small"), "x");
        WriteTestFile(TestPath("rec"), recording);
        Run("mkfs.fat -C -a -F 12 -f 1 -r 48 -R 1 -s 1 -M 0xF9 card.img 512");
        Run("mcopy -i card.img small ::GONE.DAT");
        Run("mcopy -i card.img small ::NOTES.TXT");
        Run("mdel -i card.img ::GONE.DAT");
        Run("mcopy -i card.img rec ::REC01.DAT");
        return ReadTestFile(TestPath("card.img"));
    }

    /// What the user is told when he takes the first file.
    QString ImportFromCard()
    {
        user.shown.clear();
        user.choices = {0};
        user.files = {{TestPath("Card.pro")}};
        EXPECT_TRUE(RunCommand(Cmd::ImportMemoryCard));
        return user.shown.join('|');
    }

    const QByteArray recording = DxFile().Text(1300, "\x02\x03\x04\x05\x06\x10\x15\x16\x18");
    RunningProgram program;
    ScriptedPrompts user;
};

TEST_F(RecorderFiles, EveryFormatIsImportedThroughTheMenuAndOpened)
{
    WriteTestFile(TestPath("in6.hdr"), DlHeaderFile());
    const std::pair<QByteArray, int> files[] = {
        {DxFile(), 3}, {CxFile(), 3},  {VrFile(), 3},   {OrFile(), 3},       {Xl100File(false), 2},
        {GlFile(), 3}, {WvfFile(), 4}, {WagoFile(), 3}, {WagoTextFile(), 2}, {Watch32File(), 3}};
    for (int number = 0; const auto& [content, scans] : files) {
        const QString source = TestPath(QString(number == 6 ? "in%1.wvf" : "in%1").arg(number));
        const QString target = TestPath(QString("Out%1.pro").arg(number++));
        WriteTestFile(source, content);
        user.answers = {REQ_YES};
        user.files = {{source}, {target}};
        ASSERT_TRUE(RunCommand(Cmd::ImportDeviceFormat));
        ASSERT_TRUE(FindLoadedProject(target)) << number;
        EXPECT_EQ(FindLoadedProject(target)->recorded.blockCount, scans) << number;
    }
    EXPECT_EQ(user.shown.count("Import mode?"), user.shown.size());
}

TEST_F(RecorderFiles, AFragmentedFileComesFromTheCardByteForByteAndOpens)
{
    const FileBytes card = MakeCard();
    ASSERT_EQ(card.mid(3584 + 1024, 512), recording.mid(512, 512));
    const SimulatedCardReader reader(card);
    TheAuditTrail().SetActive(true);
    EXPECT_EQ(ImportFromCard(), "");
    EXPECT_EQ(AuditLines(AuditAction::MemoryCardImported).size(), 1);
    EXPECT_THAT(user.choicePrompts.at(0).entries, ElementsAre("REC01   .DAT"));
    EXPECT_EQ(ReadTestFile(GetProgramPath(ProgramPath::TemporaryFolder) + "REC01.tmp"), recording);
    ASSERT_TRUE(FindLoadedProject(TestPath("Card.pro")));
    EXPECT_EQ(FindLoadedProject(TestPath("Card.pro"))->recorded.blockCount, 3);
}

TEST_F(RecorderFiles, ABadLineOrCardGivesAMessageAndNoFile)
{
    const FileBytes card = MakeCard();
    const QString corrupt = "Unable to download file! Maybe file is corrupt.";
    {
        SimulatedCardReader reader(card);
        reader.damagedFrom = 3584 + 1024;
        EXPECT_EQ(ImportFromCard(), corrupt);
        EXPECT_TRUE(Eventually([&] { return reader.naks == 1; }));
        reader.damagedFrom = 0;
        EXPECT_EQ(ImportFromCard(), "Cannot read directory");
        reader.damagedFrom = INT_MAX;
        user.cancelAtPercent = 0;
        EXPECT_EQ(ImportFromCard(), "");
        EXPECT_TRUE(Eventually([&] { return reader.aborts == 1; }));
        user.cancelAtPercent.reset();
    }
    const std::pair<QByteArray, QString> cards[] = {
        {FileBytes(card).Longs(2048 + 28, {5000}), corrupt},                                   // longer than its chain
        {FileBytes(card).Bytes(512 + 6, {2}), corrupt},                                        // a chain in a circle
        {FileBytes(card).Words(2048 + 26, {4000}), corrupt},                                   // outside the card
        {FileBytes(card).Bytes(512, {0}), "Cannot read directory"},                            // no FAT
        {card.left(4000), "Cannot read directory"},                                            // too short
        {FileBytes(card).Text(2048, QByteArray(1536, 'A') + "INDATA  DAT"), "No data files!"}, // a full directory
    };
    for (const auto& [image, message] : cards) {
        const SimulatedCardReader reader(image);
        EXPECT_EQ(ImportFromCard(), message);
    }
    EXPECT_FALSE(QFile::exists(GetProgramPath(ProgramPath::TemporaryFolder) + "REC01.tmp"));
    {
        const PtyPeer silent(1);
        EXPECT_EQ(ImportFromCard(), "Device not ready");
    }
    {
        PtyPeer endless(1);
        endless.Serve([](const QByteArray&) { return QByteArray("\x06\x02" + QByteArray(1100, 'A')); }, {});
        EXPECT_EQ(ImportFromCard(), "Device not ready") << "a frame without its end";
        endless.StopServing();
    }
    const SimulatedCardReader reader(FileBytes(card).Text(2048, "../..\\UP"));
    EXPECT_EQ(ImportFromCard(), "");
    EXPECT_EQ(ReadTestFile(GetProgramPath(ProgramPath::TemporaryFolder) + ".._.._UP.tmp"), recording);
}

/// The second of two DX200 is "S1", and drops out.
class GapsFromFiles : public testing::TestWithParam<bool> {
protected:
    GapsFromFiles()
    {
        UseTimeZone("UTC");
        SetServiceMode(GetParam());
        engine.clock.Set(RecordingTime);
        engine.devices.AddScripted(1, DeviceType::DX200);
        recorder = &engine.devices.AddScripted(1, DeviceType::DX200);
        recorder->Record().serial = "S1";
        recorder->SetValues({-1});
        ChangeSettings([](BaseConfigInfo& settings) {
            settings.gapFilling.fromFiles = true;
            settings.gapFilling.importFolder = TestPath("In");
            settings.gapFilling.backupFolder = TestPath("In/Done");
        });
        Restart();
    }

    void Restart()
    {
        connection.reset();
        connection.emplace(manager.emplace());
        manager->Prepare();
    }

    /// Twenty scans from 10:00:00 on, whose values are their seconds.
    static FileBytes Recording(const QByteArray& serial, std::uint8_t hour = 10)
    {
        FileBytes file(DxFile().Text(12, serial).Longs(92, {20}).Longs(100, {0}).left(900));
        file.Words(332, {0}).Words(106, {1000}).Bytes(111, {hour, 0, 0, 0}).bigEndian = true;
        for (std::int16_t second = 0; second < 20; ++second)
            file.Words(file.size(), {static_cast<std::int16_t>(10 * second), 0, 0});
        return file;
    }

    void Pass(double after = 61)
    {
        engine.clock.Advance(after);
        manager->RunTurn();
        while (TheCommandQueue().RunNext(GetLocalTimeSeconds(), RunQueuedCommand)) {
        }
    }

    /// The scans of a device that fell silent after the third second, once its file was there.
    std::vector<DecodedBlock> FillGapOf(ScriptedDevice& device, const QByteArray& file)
    {
        const auto project = engine.MakeProject(device.Index());
        engine.Start(*project);
        engine.Run(3);
        device.SetPoll(ScriptedPoll::Error);
        engine.Run(10);
        WriteTestFile(TestPath("In/Rec.dat"), file);
        Pass(3661);
        Pass();
        Pass();
        engine.Run(20);
        engine.Stop(*project);
        return DataFileDecoder({project->channels.Count()}).Decode(ReadTestFile(project->files.dataFile)).blocks;
    }

    static QStringList Files()
    {
        QStringList files;
        for (QDirIterator each(TestPath("In"), QDir::Files, QDirIterator::Subdirectories); each.hasNext();)
            files += each.next().mid(TestPath("In/").size());
        files.sort();
        return files;
    }

    TestEngine engine;
    ScriptedPrompts user;
    ScriptedDevice* recorder = nullptr;
    std::optional<FGFManager> manager;
    std::optional<Connection<FileImport>> connection;
};

TEST_P(GapsFromFiles, TheDevicesFileFillsExactlyItsGapAlsoAfterARestart)
{
    const auto project = engine.MakeProject(recorder->Index());
    engine.Start(*project);
    engine.Run(5);
    recorder->SetPoll(ScriptedPoll::Error);
    engine.Run(5);
    recorder->SetPoll(ScriptedPoll::Deliver);
    engine.Run(20);
    const auto recorded = [] { return DataFileDecoder({1}).Decode(ReadTestFile(TestPath("Plant.dat"))).blocks; };
    engine.Stop(*project);
    const std::vector<DecodedBlock> before = recorded();
    manager->RunTurn();
    Restart();

    WriteTestFile(TestPath("In/Line 2/Rec.dds"), Recording("S1"));
    WriteTestFile(TestPath("In/other.dds"), FileBytes(Recording("S2")).Text(900, QByteArray(120, '\1')));
    Pass(3600);
    Pass();
    EXPECT_THAT(Files(), ElementsAre("Line 2/Rec.dds", "other.dds"));
    engine.clock.Advance(61);
    engine.Start(*project);
    Pass(0);
    EXPECT_THAT(Files(), ElementsAre("Done/Line 2/Rec.dds", "Done/other.dds"));
    engine.Run(20);
    engine.Stop(*project);

    const std::vector<DecodedBlock> after = recorded();
    int filled = 0;
    for (std::size_t scan = 0; scan < before.size(); ++scan) {
        const double second = before[scan].time - RecordingTime;
        if (before[scan].values[0]->status == 0 || second > 19) {
            EXPECT_EQ(after.at(scan).values, before[scan].values);
        } else {
            EXPECT_EQ(after.at(scan).values[0]->status, 0);
            EXPECT_NEAR(after[scan].values[0]->value, second, 0.5);
            ++filled;
        }
    }
    EXPECT_GE(filled, 4);
    EXPECT_THAT(user.shown, IsEmpty());
}

TEST_P(GapsFromFiles, AChosenFileFillsTheGapOfTheDeviceWithItsSerialNumber)
{
    const auto project = engine.MakeProject(recorder->Index());
    engine.Start(*project);
    engine.Run(5);
    recorder->SetPoll(ScriptedPoll::Error);
    engine.Run(5);
    recorder->SetPoll(ScriptedPoll::Deliver);
    engine.Run(5);
    engine.Stop(*project);
    const auto countMissing = [] {
        const auto scans = DataFileDecoder({1}).Decode(ReadTestFile(TestPath("Plant.dat"))).blocks;
        return std::ranges::count_if(scans, [](const DecodedBlock& scan) { return scan.values[0]->status != 0; });
    };
    EXPECT_GE(countMissing(), 4);

    WriteTestFile(TestPath("Stranger.dds"), Recording("S2"));
    FillGapsFromDeviceFiles(*project, {TestPath("Stranger.dds")}, {});
    EXPECT_GE(countMissing(), 4);
    WriteTestFile(TestPath("Rec.dds"), Recording("S1"));
    FillGapsFromDeviceFiles(*project, {TestPath("Rec.dds")}, {});
    EXPECT_EQ(countMissing(), 0);
}

TEST_P(GapsFromFiles, ADxWhoseClockTheProgramSetsIsOnSummerTimeWithoutKnowingIt)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    auto settings = std::make_unique<DXSettingsInfo>();
    settings->administrator = true;
    recorder->Record().driverSettings = std::move(settings);
    EXPECT_EQ(FillGapOf(*recorder, Recording("S1")).at(5).values[0], (DecodedValue{0, 5}));
}

TEST_P(GapsFromFiles, AFileOfTheHourThatTheClockRepeatsFitsAGapAcrossTheChange)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    engine.clock.Set(2024, 10, 27, 2);
    const TimeValue two = GetLocalTimeSeconds();
    EXPECT_TRUE(manager->RecordDeviceFailure(recorder->Index(), two + 50 * 60)); // in summer time
    manager->RecordDeviceRecovery(recorder->Index(), two + 20 * 60);
    WriteTestFile(TestPath("In/Rec.dds"), FileBytes(Recording("S1", 2)).Bytes(108, {24, 10, 27}));
    manager->Prepare();
    for (int pass = 0; pass < 2; ++pass) {
        engine.clock.Advance(3661);
        manager->RunTurn();
    }
    EXPECT_EQ(std::ranges::count(TheCommandQueue().Commands(), MF_CMD_IMPORT_FILE, &MainFrameCommandInfo::code), 1);
}

TEST_P(GapsFromFiles, AFileWithoutASerialNumberIsOfTheOnlyDeviceOfItsType)
{
    ScriptedDevice& vr = engine.devices.AddScripted(2, DeviceType::VR200);
    EXPECT_EQ(FillGapOf(vr, VrFile()).at(5).values[1], (DecodedValue{0, 2}));
}

TEST_P(GapsFromFiles, AFileWithoutASerialNumberIsOfNoneOfSeveralDevices)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.gapFilling.deleteAfterImport = true; });
    recorder->Record().serial = "";
    EXPECT_TRUE(manager->RecordDeviceFailure(recorder->Index(), RecordingTime));
    WriteTestFile(TestPath("In/Rec.dds"), Recording("    "));
    for (int pass = 0; pass < 2; ++pass) {
        engine.clock.Advance(3661);
        manager->RunTurn();
    }
    EXPECT_EQ(std::ranges::count(TheCommandQueue().Commands(), MF_CMD_IMPORT_FILE, &MainFrameCommandInfo::code), 0);
    EXPECT_THAT(Files(), ElementsAre("Done/Rec.dds"));
}

TEST_P(GapsFromFiles, OnlyFilesThatWereReadAreDeletedAndLinksAreLeftAlone)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.gapFilling.deleteAfterImport = true; });
    EXPECT_TRUE(manager->RecordDeviceFailure(recorder->Index(), RecordingTime + 19));
    EXPECT_FALSE(manager->RecordDeviceFailure(recorder->Index(), RecordingTime + 30));
    WriteTestFile(TestPath("In/early.dds"), Recording("S1", 9));
    WriteTestFile(TestPath("In/touches.dds"), Recording("S1"));
    WriteTestFile(TestPath("In/without scans.dds"), Recording("S1").left(900));
    WriteTestFile(TestPath("In/junk"), "new");
    WriteTestFile(TestPath("In/Done/junk"), "old");
    WriteTestFile(TestPath("Elsewhere/precious.dds"), Recording("S2"));
    ASSERT_TRUE(QFile::link(TestPath("Elsewhere"), TestPath("In/link")));

    Pass(3661);
    Pass();
    // One file is imported in each pass.
    EXPECT_EQ(Files().contains("touches.dds") + Files().contains("without scans.dds"), 1);
    Pass();
    Pass();
    // No project that runs has got the data of the one that touches the gap.
    EXPECT_THAT(Files(),
                ElementsAre("Done/junk", testing::Ne("Done/junk"), "Done/touches.dds", "Done/without scans.dds"));
    EXPECT_EQ(ReadTestFile(TestPath("In/Done/junk")), "old");
    EXPECT_TRUE(QFile::exists(TestPath("Elsewhere/precious.dds")));
    EXPECT_THAT(ProjectDocuments(), IsEmpty());
    EXPECT_TRUE(ReadTestFile(TestPath("#fgfmbackup.inf"))
                    .startsWith("ZELK FGFMBACKUP\n1,0,0\n71,2,1719846019.000000,0.000000,0,0\nS1\n\n\n"));

    Pass(31 * 86400);
    EXPECT_TRUE(manager->RecordDeviceFailure(recorder->Index(), GetLocalTimeSeconds()));
    manager->StartImportManager();
    manager->StartImportManager();
    manager->StopImportManager();
    EXPECT_EQ(ReadGapBackup().size(), 1u);
}

TEST_P(GapsFromFiles, AFileWhoseUploadPausedIsReadAgain)
{
    EXPECT_TRUE(manager->RecordDeviceFailure(recorder->Index(), RecordingTime));
    WriteTestFile(TestPath("In/Rec.dds"), Recording("S1").left(400));
    Pass(3661);
    WriteTestFile(TestPath("In/Rec.dds"), Recording("S1"));
    Pass();
    EXPECT_THAT(Files(), ElementsAre("Rec.dds"));
    engine.clock.Advance(61);
    manager->RunTurn();
    EXPECT_EQ(std::ranges::count(TheCommandQueue().Commands(), MF_CMD_IMPORT_FILE, &MainFrameCommandInfo::code), 1);
}

TEST_P(GapsFromFiles, AFileThatGrowsWithoutEndIsTakenAsItIs)
{
    EXPECT_TRUE(manager->RecordDeviceFailure(recorder->Index(), RecordingTime));
    WriteTestFile(TestPath("In/log"), "");
    const platform::WaitTurn grow = [] {
        QFile log(TestPath("In/log"));
        return log.open(QIODevice::Append | QIODevice::ExistingOnly) && log.write("x") == 1;
    };
    const platform::WaitTurn usual = platform::SetWaitTurn(grow);
    Pass(3661);
    EXPECT_TRUE(grow());
    Pass();
    platform::SetWaitTurn(usual);
    EXPECT_THAT(Files(), ElementsAre("Done/log"));
}

TEST_P(GapsFromFiles, WithoutAGapOnlyFilesOfTheProgramsDevicesAreDeleted)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.gapFilling.deleteAfterImport = true; });
    WriteTestFile(TestPath("In/own.dds"), Recording("S1"));
    WriteTestFile(TestPath("In/stranger.dds"), Recording("S3"));
    WriteTestFile(TestPath("In/text.dds"), "no recording");
    Pass(3661);
    Pass();
    EXPECT_THAT(Files(), ElementsAre("Done/stranger.dds", "Done/text.dds"));
}

/// The ".inf" of a VR200 has the times after its interruptions.
TEST_P(GapsFromFiles, WhatLiesBesideAFileStaysUntilThatIsImported)
{
    const int device = engine.devices.AddScripted(1, DeviceType::VR200).Index();
    EXPECT_TRUE(manager->RecordDeviceFailure(device, RecordingTime));
    WriteTestFile(TestPath("In/D0000001.VR"), VrFile());
    WriteTestFile(TestPath("In/D0000001.INF"), "RECOVER\r\n(E) 2,24/07/01 10:00:30 24/07/01 10:01:00\r\n");
    for (int pass = 0; pass < 2; ++pass) {
        engine.clock.Advance(3661);
        manager->RunTurn();
    }
    EXPECT_THAT(Files(), ElementsAre("D0000001.INF", "D0000001.VR"));
    Pass(0);
    Pass();
    EXPECT_THAT(Files(), ElementsAre("Done/D0000001.INF", "Done/D0000001.VR"));
}

INSTANTIATE_TEST_SUITE_P(AsProgramAndAsService, GapsFromFiles, testing::Bool());

} // namespace
