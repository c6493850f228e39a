#include "dataops_fixture.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/file/file_names.h"
#include "engine/project/math/zero_measurement.h"
#include "engine/project/scan/time_base.h"
#include "features/analysis/recorded_pass.h"
#include "support/file_size_limit.h"

using Deleting = DataOpsInBothModes;
INSTANTIATE_TEST_SUITE_P(SaveModes, Deleting, BothSaveModes);

TEST_P(Deleting, ARangeIsArchivedAndItsRestartMovesToTheNextScan)
{
    SwitchAuditOn();
    project->settings.measurementStarts = {true, {Start, Start + 6}};
    PrepareSaved();
    RecordScans(0, 12);
    ASSERT_TRUE(DeleteDataRange(*project, TimeRange{Start + 5, Start + 7}));
    EXPECT_EQ(ReadScanNumbers(), Numbers(0, 12, {5, 6, 7}));
    EXPECT_EQ(Decode(dataFile).size(), 9u);
    EXPECT_THAT(project->settings.measurementStarts.times, testing::ElementsAre(Start, Start + 8));
    RecordedDataReader reader(*project);
    ASSERT_TRUE(reader.SeekBlock(5) && reader.Next());
    EXPECT_TRUE(reader.BlockFlags().Has(BlockFlag::SectionStart));
    EXPECT_EQ(TheAuditTrail().RecentRecords().back().texts.text, ProjectTimeToText(*project, Start + 5) + " - " +
                                                                     ProjectTimeToText(*project, Start + 7) +
                                                                     " --> Plant##20241224130509");

    // In the same second, and up to the end.
    ASSERT_TRUE(DeleteDataRange(*project, TimeRange{Start + 10, Start + 11}));
    ASSERT_TRUE(DeleteDataBlocks(*project, dataFile, 0, 1));
    EXPECT_EQ(ReadScanNumbers(), Numbers(2, 8, {5, 6, 7}));
    std::vector<std::vector<int>> archived;
    for (const QString& path : Archives())
        archived.push_back(ScanNumbersOf(path));
    EXPECT_THAT(archived, testing::UnorderedElementsAre(Numbers(5, 3), Numbers(10, 2), Numbers(0, 2)));
}

TEST_P(Deleting, OfARepeatedHourExactlyTheScansOfTheRangeGo)
{
    SwitchAuditOn();
    PrepareSaved();
    RecordScans(0, 60);
    RecordScans(20, 50);
    const auto joined = [](std::initializer_list<std::vector<int>> parts) {
        std::vector<int> numbers;
        for (const std::vector<int>& part : parts)
            numbers.insert(numbers.end(), part.begin(), part.end());
        return numbers;
    };
    const TimeRange range{Start + 30, Start + 39};
    const std::vector<int> twice = joined({Numbers(30, 10), Numbers(30, 10)});
    ASSERT_TRUE(
        ExtractDataRange(*project, {.data = ExtractedData::Range, .range = range, .targetPath = TestPath("Copy.pro")}));
    EXPECT_EQ(ScanNumbersOf(TestPath("Copy.pro")), twice);
    std::vector<int> passed;
    {
        RecordedDataReader reader(*project);
        for (RecordedPass pass(*project, reader, range, std::nullopt); pass.Next();)
            passed.push_back(static_cast<int>(reader.Value(0).value));
    }
    EXPECT_EQ(passed, twice);

    ASSERT_TRUE(DeleteDataRange(*project, range));
    EXPECT_EQ(ReadScanNumbers(), joined({Numbers(0, 30), Numbers(40, 20), Numbers(20, 10), Numbers(40, 30)}));
    EXPECT_EQ(ScanNumbersOf(Archives().at(0)), twice);
}

TEST_P(Deleting, AllDataMeansEveryAutoFileIsArchivedFirst)
{
    SwitchAuditOn();
    UseNumberedAutoFiles();
    PrepareSaved();
    for (const int first : {0, 5, 10}) {
        RecordScans(first, 5);
        NextAutoFile();
    }
    WriteTestFile(TestPath("Plant.alm2023_01"), "old alarms");
    ASSERT_EQ(project->autoFiles.list.size(), 3u);
    prompts.answers = {REQ_YES, REQ_CONFIRMED};
    ASSERT_TRUE(DeleteDataRange(*project));

    EXPECT_FALSE(project->HasRecordedData());
    EXPECT_EQ(QDir(TestFolder()).entryList({"*.dat", "*.idx", "*.alm*"}), QStringList());
    ASSERT_EQ(Archives().size(), 1);
    EXPECT_EQ(ScanNumbersOf(Archives()[0]), Numbers(0, 15));
    EXPECT_EQ(ReadTestFile(Archives()[0].replace(".pro", ".alm2023_01")), "old alarms");
}

TEST_P(Deleting, BesideAServiceTheDataAreArchivedToo)
{
    SwitchAuditOn();
    PrepareSaved();
    RecordScans(0, 12);
    project->settings.origin = ProjectOrigin::RemoteView;
    ASSERT_TRUE(DeleteDataRange(*project, TimeRange{Start + 10, Start + 11}));
    ASSERT_TRUE(DeleteAllData(*project));
    std::vector<std::vector<int>> archived;
    for (const QString& path : Archives()) {
        archived.push_back(ScanNumbersOf(path));
        EXPECT_FALSE(Open(path)->IsRemoteView());
    }
    EXPECT_THAT(archived, testing::UnorderedElementsAre(Numbers(10, 2), Numbers(0, 10)));
}

TEST_P(Deleting, NothingGoesWhenTheArchiveOrTheNewFileCannotBeWritten)
{
    SwitchAuditOn();
    PrepareSaved();
    RecordScans(0, 4000);
    const auto before = Snapshot();
    // The first stops the archive's project file, the second its data.
    for (const int room : {100, 60'000}) {
        const FileSizeLimit full(room);
        const TimeRange most{Start + 1, Start + 3900};
        EXPECT_FALSE(DeleteAllData(*project));
        EXPECT_FALSE(DeleteDataRange(*project, most));
        EXPECT_FALSE(DeleteDataBlocks(*project, dataFile, 1, 3900));
        EXPECT_FALSE(DeleteDataRange(*project, TimeRange{Start + 1, Start + 2}, DeleteFlag::NoBackup));
        EXPECT_EQ(prompts.shown.last(), "Operation failed!");
    }
    EXPECT_TRUE(Snapshot() == before);
    EXPECT_EQ(Archives(), QStringList());
}

TEST_P(Deleting, ARepeatedRangeGoesAsAWholeOrNotAtAll)
{
    SwitchAuditOn();
    PrepareSaved();
    RecordScans(0, 4000);
    RecordScans(3000, 1000);
    const auto before = Snapshot();
    const TimeRange range{Start + 3500, Start + 3999};
    {
        const FileSizeLimit full(20'000);
        EXPECT_FALSE(DeleteDataRange(*project, range, DeleteFlag::NoBackup));
    }
    EXPECT_TRUE(Snapshot() == before);
    ASSERT_TRUE(DeleteDataRange(*project, range, DeleteFlag::NoBackup));
    EXPECT_EQ(ReadScanNumbers().size(), 4000u);
}

TEST_F(DataOpsFixture, AnEmptiedProjectGetsTheCurrentFormat)
{
    project->settings.format.indexType = IndexType::WholeSeconds;
    project->settings.format.blockCrc = false;
    PrepareSaved();
    RecordScans(0, 5);
    ASSERT_TRUE(DeleteDataRange(*project, TimeRange{Start, Start + 4}));
    const auto reopened = Open(project->files.path);
    EXPECT_FALSE(reopened->HasRecordedData());
    EXPECT_EQ(reopened->settings.format.indexType, IndexType::Double);
    EXPECT_EQ(reopened->layout.blockLength, 9 + 3 * 5 + 2);
}

TEST_F(DataOpsFixture, AnOldProjectWithAReferenceMeasurementAloneIsOpenedInTheFormatOfThat)
{
    project->settings.format.indexType = IndexType::WholeSeconds;
    PrepareSaved();
    RecordScans(0, 2);
    ASSERT_TRUE(QFile::rename(dataFile, GetDerivedFileName(*project)));
    const auto reopened = Open(project->files.path);
    EXPECT_FALSE(reopened->HasRecordedData());
    reopened->settings.zeroMeasurement.selected = 1;
    EXPECT_TRUE(ReadZeroMeasurement(*reopened));
}

TEST_F(DataOpsFixture, AValueThatChangedInADeletedRangeStillHoldsBehindIt)
{
    project->settings.format.saveMode = SaveMode::ChangedValues;
    project->channels[0].settings.savingValue = 5;
    PrepareSaved();
    RecordScans(0, 12);
    ASSERT_TRUE(DeleteDataRange(*project, TimeRange{Start + 3, Start + 7}));
    EXPECT_THAT(ReadScanNumbers(), testing::ElementsAre(0, 0, 0, 5, 5, 10, 10));
    EXPECT_EQ(Decode(dataFile).at(3).values[1], (DecodedValue{0, 8.25f}));
}
