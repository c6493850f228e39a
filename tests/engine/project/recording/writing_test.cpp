#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "common/time/locale_settings.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/state/event_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/writing/copies_to_save.h"
#include "engine/project/recording/writing/empty_blocks.h"
#include "engine/project/recording/writing/export_line.h"
#include "engine/project/scan/time_base.h"
#include "recording_fixture.h"
#include "support/file_size_limit.h"

#include <QDir>

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Property;
using Writing = RecordingFixture;

class EveryFormat : public RecordingFixture, public testing::WithParamInterface<std::tuple<int, int, bool>> {};

TEST_P(EveryFormat, IsWrittenAsDescribedAndReadBack)
{
    const auto [kind, mode, crc] = GetParam();
    project = MakeTestProject(9);
    project->settings.format = {static_cast<IndexType>(kind), IndexMode::ByUniqueId, static_cast<SaveMode>(mode), crc};
    Prepare();
    Record(0, 25, 1);
    Record(25, 5, 2);

    const auto blocks = Decode(dataFile);
    ASSERT_EQ(blocks.size(), 30u);
    for (int scan = 0; scan < 30; ++scan) {
        EXPECT_EQ(blocks[scan].time, Start + scan);
        EXPECT_EQ(blocks[scan].flags, scan == 0 ? 1 : scan == 25 && kind >= 3 ? 2 : 0);
        for (int channel = 0; channel < 9; ++channel)
            EXPECT_EQ(blocks[scan].values[channel], (DecodedValue{0, scan + channel / 4.0f}));
    }
    const QByteArray index = mode == 1 ? Decoder().ExpectedIndex(ReadTestFile(dataFile)) : QByteArray();
    EXPECT_EQ(ReadTestFile(indexFile), index);
    QFile::remove(indexFile);
    // The first kind has no time that can be read.
    EXPECT_EQ(ReadScanNumbers(), Numbers(0, kind == 1 ? 0 : 30));
    EXPECT_EQ(ReadTestFile(indexFile), index);
}

INSTANTIATE_TEST_SUITE_P(DataFile, EveryFormat,
                         testing::Combine(testing::Values(1, 2, 3, 4), testing::Values(0, 1), testing::Bool()));

TEST_F(Writing, TheMemoryOfACopyIsUsedAgainButNotBeforeItIsWritten)
{
    constexpr int Scans = 3500; ///< fill the buffer three times
    project = MakeTestProject(20);
    SetScanInterval(*project, 0.01);
    Prepare();
    Record(0, Scans, 1);
    EXPECT_EQ(ReadScanNumbers(), Numbers(0, Scans));

    const std::vector<std::uint8_t> bytes(100'000);
    QByteArray copy = MakeCopyToSave(bytes);
    const char* const memory = copy.constData();
    EXPECT_NE(MakeCopyToSave(bytes).constData(), memory);
    copy.clear();
    std::vector<QByteArray> next(8);
    std::ranges::generate(next, [&bytes] { return MakeCopyToSave(bytes); });
    EXPECT_THAT(next, Contains(Property(&QByteArray::constData, memory)));
}

TEST_F(Writing, KnownBytes)
{
    ASSERT_EQ(DataFileDecoder::Crc("123456789"), "\x4B\x37");
    project = MakeTestProject(2);
    Prepare();
    Scan(1073741824.5, {{0x10, 1.5f}, {4, 0}}, 1);
    Flush();
    const QByteArray body = QByteArray::fromHex("000020000000d041 01 10 0000c03f 04 00000000");
    EXPECT_EQ(ReadTestFile(dataFile), body + DataFileDecoder::Crc(body));
}

TEST_F(Writing, HandsOverAfterTenSecondsOrOnRequestAndNeverHalfARecord)
{
    Prepare();
    const auto sizeOnDisk = [&] { return TheSaveManager().Drain() ? ReadTestFile(dataFile).size() / 26 : -1; };
    for (int scan = 0; scan < 11; ++scan) {
        Scan(Start + scan, {});
        EXPECT_EQ(sizeOnDisk(), scan < 9 ? 0 : 10) << scan;
    }
    project->run.jobs.Set(ProjectJob::SaveNow);
    Scan(Start + 11, {});
    EXPECT_EQ(sizeOnDisk(), 12);
    Scan(Start + 12, {});
    Assemble(Start + 13, {});
    Flush();
    EXPECT_EQ(sizeOnDisk(), 13);
}

TEST_F(Writing, KeepsWhatLiesBetweenTheTriggers)
{
    Prepare();
    for (const auto state : {TriggerState::WaitingForStart, TriggerState::WaitingForStop, TriggerState::Fired}) {
        project->run.triggerState = state;
        Scan(Start + static_cast<int>(state), {{0, static_cast<float>(state)}});
    }
    Flush();
    EXPECT_THAT(ReadScanNumbers(), ElementsAre(2));
}

TEST_F(Writing, ChangedValuesAreCompleteAfterALoss)
{
    project->settings.format.saveMode = SaveMode::ChangedValues;
    for (Channel& channel : project->channels) {
        channel.settings.savingType = SavingType::DeadBand;
        channel.settings.savingValue = 0.5f;
    }
    Prepare();
    Record(0, 1);
    TheSaveManager().SetMemoryLimit(0);
    Record(1, 1);
    TheSaveManager().SetMemoryLimit(SaveManager::DefaultMemoryLimit);
    const std::vector<ScanChannelInfo> values(3, {0, 1.25f});
    Scan(Start + 2, values);
    Scan(Start + 3, values);
    Flush();

    const auto blocks = Decode(dataFile);
    ASSERT_EQ(blocks.size(), 3u);
    for (int channel = 0; channel < 3; ++channel) {
        EXPECT_TRUE(blocks[1].values[channel]);
        EXPECT_FALSE(blocks[2].values[channel]);
    }
}

TEST_F(Writing, ChangedValuesAreCompleteInASecondCopyThatHasLostSome)
{
    constexpr int AttemptsUntilDropped = 62;
    project->settings.format.saveMode = SaveMode::ChangedValues;
    project->settings.secondCopy = {true, TestPath("copy")};
    for (Channel& channel : project->channels) {
        channel.settings.savingType = SavingType::DeadBand;
        channel.settings.savingValue = 0.5f;
    }
    Prepare();
    const std::vector<ScanChannelInfo> values(3, {0, 1.25f});
    Scan(Start, values);
    SaveData(*project, {.flush = true});
    for (int attempt = 0; attempt < AttemptsUntilDropped; ++attempt) {
        clock.Advance(11);
        TheSaveManager().Drain();
    }
    QDir().mkpath(TestPath("copy"));
    Scan(Start + 1, values);
    Scan(Start + 2, values);
    Flush();

    EXPECT_EQ(Decode(dataFile).size(), 3u);
    const auto blocks = Decode(TestPath("copy/Plant.dat"));
    ASSERT_EQ(blocks.size(), 2u);
    for (int channel = 0; channel < 3; ++channel) {
        EXPECT_TRUE(blocks[0].values[channel]);
        EXPECT_FALSE(blocks[1].values[channel]);
    }
}

TEST_F(Writing, ASecondCopyHasEachScanWhileTheDataFileLosesThem)
{
    constexpr int Scans = 100;
    project->settings.format.saveMode = SaveMode::ChangedValues;
    project->settings.secondCopy = {true, TestPath("copy")};
    QDir().mkpath(TestPath("copy"));
    Prepare();
    QDir().mkpath(dataFile); // so that it cannot be written
    for (int scan = 0; scan < Scans; ++scan) {
        Scan(Start + scan, std::vector<ScanChannelInfo>(3, {0, 1.25f}));
        clock.Advance(1);
        TheSaveManager().RunPass();
    }
    QDir().rmdir(dataFile);
    Flush();
    EXPECT_LT(Decode(dataFile).size(), Scans);
    EXPECT_EQ(Decode(TestPath("copy/Plant.dat")).size(), Scans);
}

TEST_F(Writing, ChangedValuesAreSoonCompleteInAFileThatSomebodyHasTakenAway)
{
    project->settings.format.saveMode = SaveMode::ChangedValues;
    project->settings.secondCopy = {true, TestPath("copy")};
    for (Channel& channel : project->channels) {
        channel.settings.savingType = SavingType::DeadBand;
        channel.settings.savingValue = 0.5f;
    }
    Prepare();
    const std::vector<ScanChannelInfo> values(3, {0, 1.25f});
    int scan = 0;
    for (const QString& folder : {TestPath("copy"), TestFolder()}) {
        QDir().mkpath(TestPath("copy"));
        Scan(Start + scan++, values);
        Flush();
        // A drive that is changed for an empty one takes the index along.
        QFile::remove(folder + "/Plant.dat");
        QFile::remove(folder + "/Plant.IDX");
        for (int count = 0; count < 3; ++count) {
            Scan(Start + scan++, values);
            Flush();
        }
        std::vector<bool> complete;
        for (const DecodedBlock& block : Decode(folder + "/Plant.dat"))
            complete.push_back(std::ranges::all_of(block.values, &std::optional<DecodedValue>::has_value));
        EXPECT_THAT(complete, ElementsAre(false, true, false)) << folder.toStdString();
    }
}

TEST_F(Writing, ChangedValuesFollowEachChannelsRule)
{
    project->settings.format.saveMode = SaveMode::ChangedValues;
    project->channels[0].settings.savingValue = 5;
    for (const int position : {1, 2}) {
        project->channels[position].settings.savingType = SavingType::DeadBand;
        project->channels[position].settings.savingValue = 0.5f;
    }
    Prepare();
    for (int scan = 0; scan <= 1001; ++scan) {
        ScanChannelInfo moving{static_cast<std::uint8_t>(scan == 7 ? 2 : 0), std::min(scan, 4) * 0.25f};
        if (scan == 10)
            moving.SetAlarmLevel(0);
        Scan(Start + scan, {{0, 1}, moving, {0, 3}});
    }
    Flush();

    const auto blocks = Decode(dataFile);
    const auto written = [&](int channel, int limit) {
        std::vector<int> scans;
        for (int scan = 0; scan < limit; ++scan) {
            if (blocks.at(scan).values[channel])
                scans.push_back(scan);
        }
        return scans;
    };
    EXPECT_THAT(written(0, 12), ElementsAre(0, 5, 10));
    EXPECT_THAT(written(1, 1002), ElementsAre(0, 2, 4, 7, 8, 10, 11));
    EXPECT_THAT(written(2, 1002), ElementsAre(0, 1000));
    EXPECT_EQ(blocks[2].position - blocks[1].position, 14);

    RecordedDataReader reader(*project);
    ASSERT_TRUE(reader.SeekTime(Start + 998) && reader.Next());
    EXPECT_THAT(reader.Values(), ElementsAre(ComputedValue{1, 0}, ComputedValue{1, 0}, ComputedValue{3, 0}));
}

using WritingBlocks = RecordingInBothModes;
INSTANTIATE_TEST_SUITE_P(DataFile, WritingBlocks, BothSaveModes);

TEST_P(WritingBlocks, TheMeanRecordReplacesTheScan)
{
    Prepare();
    Assemble(Start, {{0, 7}, {0, 8}, {0, 9}});
    std::copy_n(project->recording.blocks.begin(), 26, project->recording.meanBlock.begin());
    Assemble(Start, {{0, 1}, {0, 1}, {0, 1}});
    SaveData(*project, {.force = true, .reduced = true});
    Flush();
    EXPECT_EQ(Decode(dataFile).size(), 1u);
    EXPECT_THAT(ReadScanNumbers(), ElementsAre(7));
}

TEST_P(WritingBlocks, ScansThatWaitForASlowDriveGoThereInOneWrite)
{
    Prepare();
    for (int scan = 0; scan < 5; ++scan) {
        Scan(Start + scan, {{0, static_cast<float>(scan)}, {}, {}});
        SaveData(*project, {.flush = true});
    }
    TheSaveManager().RunPass();
    EXPECT_EQ(TheSaveManager().PendingCount(), 1u);
    Flush();
    EXPECT_EQ(ReadScanNumbers(), Numbers(0, 5));
    EXPECT_EQ(ReadTestFile(indexFile), IsIndexed() ? Decoder().ExpectedIndex(ReadTestFile(dataFile)) : QByteArray());
}

TEST_P(WritingBlocks, TheSecondCopyIsEqualAndAReferenceRunStaysApart)
{
    QDir().mkpath(TestPath("copy"));
    project->settings.secondCopy = {true, TestPath("copy")};
    Prepare();
    Record(0, 12);
    project->run.kind.Set(RunKind::Reference);
    Record(12, 2);
    EXPECT_EQ(Decode(dataFile).size(), 12u);
    EXPECT_EQ(ReadTestFile(TestPath("copy/Plant.dat")), ReadTestFile(dataFile));
    EXPECT_EQ(ReadTestFile(TestPath("copy/Plant.IDX")), ReadTestFile(indexFile));
    EXPECT_THAT(ReadScanNumbers({.file = TestPath("Plant.zm")}), ElementsAre(12, 13));
    EXPECT_EQ(QFile::exists(TestPath("Plant.ZMI")), IsIndexed());
}

TEST_P(WritingBlocks, AProjectThatIsItsOwnSecondCopyHoldsEachScanOnce)
{
    project->settings.secondCopy = {true, TestFolder()};
    Prepare();
    Record(0, 10);
    EXPECT_EQ(Decode(dataFile).size(), 10u);
}

TEST_P(WritingBlocks, EmptyBlocksMakeANewFileOrFillAGap)
{
    project->settings.interval.seconds = 10;
    Prepare();
    const QString other = TestPath("Other.dat");
    ASSERT_TRUE(WriteEmptyBlocks(*project, other, Start, Start + 60));
    EXPECT_EQ(QFile::exists(TestPath("Other.IDX")), IsIndexed());
    const auto empty = Decode(other);
    ASSERT_EQ(empty.size(), 5u);
    EXPECT_EQ(empty[4].time, Start + 50);
    EXPECT_THAT(empty[4].values, testing::Each(DecodedValue{4, 0}));

    Record(0, 1);
    Record(6, 2);
    const QByteArray before = ReadTestFile(dataFile);
    {
        const FileSizeLimit fullDisk(BlockLength() * 7);
        EXPECT_FALSE(WriteEmptyBlocks(*project, dataFile, Start, Start + 60, BlockLength()));
    }
    EXPECT_EQ(ReadTestFile(dataFile), before);
    ASSERT_TRUE(WriteEmptyBlocks(*project, dataFile, Start, Start + 60, BlockLength()));
    EXPECT_EQ(ReadTestFile(dataFile), before.left(BlockLength()) + ReadTestFile(other) + before.mid(BlockLength()));
    EXPECT_THAT(ReadScanNumbers(), ElementsAre(0, 0, 0, 0, 0, 0, 6, 7));
}

TEST_F(Writing, EmptyBlocksInABatchFileMoveItsIndexSection)
{
    project->settings.format.saveMode = SaveMode::ChangedValues;
    Prepare();
    Record(0, 1);
    Record(3, 1);
    QByteArray header(7016, '\0');
    StoreLe<std::uint32_t>(header.data() + 2014, 7016);
    const QString batchFile = TestPath("Batch.baf");
    WriteTestFile(batchFile, header + ReadTestFile(indexFile) + QByteArray(20, '\0') + ReadTestFile(dataFile));
    project->settings.origin = ProjectOrigin::BatchFile;
    project->recorded.indexOffset = 7016;
    project->recorded.indexLength = 40;
    project->recorded.dataOffset = 7076;

    ASSERT_TRUE(WriteEmptyBlocks(*project, batchFile, Start, Start + 3, 7076 + 30));
    const QByteArray bytes = ReadTestFile(batchFile);
    EXPECT_EQ(LoadLe<std::uint32_t>(bytes.data() + 60), 7116u);
    EXPECT_EQ(LoadLe<std::uint32_t>(bytes.data() + 64), 120u);
    EXPECT_EQ(LoadLe<std::uint32_t>(bytes.data() + 2018), 80u);
    EXPECT_EQ(bytes.mid(7014, 2), DataFileDecoder::Crc(bytes.left(7014)));
    EXPECT_EQ(bytes.mid(7016, 80), Decoder().ExpectedIndex(bytes.mid(7116)));
    EXPECT_FALSE(QFile::exists(TestPath("Batch.IDX")));
    EXPECT_THAT(ReadScanNumbers({.file = batchFile}), ElementsAre(0, 0, 0, 3));
    EXPECT_EQ(GetIndexedBlockPosition(*project, batchFile, 7036), 7146);
    EXPECT_EQ(GetIndexedBlockPosition(*project, batchFile, 7096), std::nullopt);
}

TEST_F(Writing, ExportLines)
{
    Prepare();
    TheLocaleSettings().decimalSeparator = ',';
    project->run.scanTime = Start;
    project->channels[0].settings.decimals = 2;
    project->channels[0].run.current = {0, 1.5f};
    project->channels[1].run.current = {4, 0};
    project->channels[2].settings.display.Clear(DisplayFlag::Export);
    SaveExportData(*project);

    AutoExportSettings& settings = project->settings.automation.autoExport;
    settings.exportEvents = true;
    settings.invalidOutput = InvalidDataOutput::Text;
    project->settings.reduction.type = ReductionType::Controlled;
    project->settings.reduction.saveMeans = true;
    project->channels[0].run.savedMean = {9, 4};
    project->events.pendingExportText = "Door;\n2";
    project->run.condition.Set(ProjectState::FillingRestartGap);
    SaveExportData(*project);
    project->run.condition.Clear(ProjectState::FillingRestartGap);
    SaveExportData(*project);
    SaveExportData(*project);
    Flush();
    EXPECT_EQ(ReadTestFile(TestPath("Plant.csv")).toStdString(), "\"24.12.2024 13:05:09\";1,50;99999\r\n"
                                                                 "\"24.12.2024 13:05:09\";Door_ 2;2,25;*****\r\n"
                                                                 "\"24.12.2024 13:05:09\";;*****;*****\r\n");

    SetProgramFolders({.exports = TestPath("Export")});
    settings.useFixedFile = true;
    for (const auto& [named, file] :
         {std::pair("$Y.csv", "Export/2024.csv"), std::pair("($EXPORTDIR)/a.csv", "Export/a.csv")}) {
        settings.file = named;
        EXPECT_EQ(QDir::cleanPath(GetExportFileName(*project)), TestPath(file));
    }
}

TEST_F(Writing, ExportLinesOfFastScansWithADecimalCommaBetweenCommas)
{
    project->settings.interval.seconds = 0.25;
    Prepare();
    TheLocaleSettings().decimalSeparator = ',';
    AutoExportSettings& settings = project->settings.automation.autoExport;
    settings.delimiter = ',';
    settings.exportEvents = true;
    settings.invalidOutput = InvalidDataOutput::Text;
    settings.invalidText = "none, \"0\"";
    project->run.scanTime = Start + 0.25;
    project->channels[0].settings.decimals = 4;
    project->channels[0].run.current = {0, 1.5f};
    project->channels[1].settings.decimals = 0;
    project->channels[1].run.current = {0, 2};
    project->channels[2].run.current = {4, 0};
    project->events.pendingExportText = QString::fromUtf8("Дверь, 2");
    SaveExportData(*project);
    project->channels[1].run.current = {0, 2.4e-6f}; // which windows show as 2E-6
    SaveExportData(*project);
    Flush();
    EXPECT_EQ(ReadTestFile(TestPath("Plant.csv")).toStdString(),
              "\"24.12.2024 13:05:09.250\",Дверь_ 2,\"1,5000\",2,\"none, \"\"0\"\"\"\r\n"
              "\"24.12.2024 13:05:09.250\",,\"1,5000\",\"0,000002\",\"none, \"\"0\"\"\"\r\n");
}

} // namespace

TEST_F(RecordingFixture, TheLogSaysWhyAScanWasLost)
{
    project->settings.format.saveMode = SaveMode::ChangedValues;
    Prepare();
    SetLogFiles(TestFolder(), "zelk");
    project->recording.meanBlock.clear();
    SaveData(*project, {.reduced = true});
    EXPECT_THAT(ReadTestFile(TestPath("zelklog2.txt")).toStdString(), testing::HasSubstr("does not fit the layout"));
}
