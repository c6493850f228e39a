#include "features/batch/database/batch_db_manager.h"
#include "features/batch/database/display_filter.h"
#include "features/batch/file/batch_paths.h"
#include "support/file_size_limit.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

BatchFileInfo Record(const QString& name)
{
    BatchFileInfo record;
    record.guid = QUuid::createUuid();
    record.name = name;
    record.path = "C:\\Batches\\" + name + ".baf";
    record.directory = "Hall 1\\Oven";
    record.batchText = "Bread";
    record.startTime = 1735063509.25;
    record.identifiers = {{"Customer", "Müller 100% Ω\t\r\n#BATCH\r\n", 1}};
    return record;
}

class BatchDatabase : public testing::Test {
protected:
    const QString path = TestPath("data/all.bdb");
    BatchDBManager database{path, 0};
};

TEST_F(BatchDatabase, KeepsRecordsAndDirectoriesOnceAndFindsAndChangesThem)
{
    BatchFileInfo first = Record("LOT1");
    for (const BatchFileInfo& record : {first, Record("lot7"), first})
        ASSERT_TRUE(FileBatchRecord(path, record));
    EXPECT_TRUE(ReadTestFile(path).startsWith("#ZELK BATCH DATABASE\r\n"));
    ASSERT_EQ(database.Content()->records.size(), 2u);
    EXPECT_EQ(database.Content()->directories.size(), 1u);
    EXPECT_EQ(database.FindBatchByName("lot1"), first);
    EXPECT_EQ(database.FindBatches("LOT*"), std::vector{first});

    EXPECT_TRUE(database.RenameBatch("LOT7", "LOT8"));
    EXPECT_TRUE(database.SetBatchInfo("LOT8", "Result", "good"));
    EXPECT_FALSE(database.RenameBatch("none", "other"));
    first.lotNumber = "12";
    EXPECT_TRUE(database.Update(first));
    EXPECT_EQ(database.FindBatchByName("LOT1"), first);
    EXPECT_EQ(database.FindBatchByName("LOT8")->identifiers.back(), (BatchFileIDInfo{"Result", "good"}));
}

TEST_F(BatchDatabase, AnyChangedByteMarksOneRecordWhichNoLaterChangeMends)
{
    ASSERT_TRUE(FileBatchRecord(path, Record("A")));
    const qsizetype from = ReadTestFile(path).size();
    ASSERT_TRUE(database.Append(Record("B")));
    const qsizetype to = ReadTestFile(path).size();
    ASSERT_TRUE(database.Append(Record("C")));
    const QByteArray sound = ReadTestFile(path);
    for (qsizetype at = from; at < to; ++at) {
        QByteArray changed = sound;
        changed[at] = static_cast<char>(changed[at] ^ 0x10);
        WriteTestFile(path, changed);
        BatchDBManager reader(path);
        ASSERT_TRUE(reader.FindBatchByName("A") && reader.FindBatchByName("C")) << at;
        ASSERT_FALSE(reader.FindBatchByName("B")) << at;
    }
    EXPECT_TRUE(database.RenameBatch("A", "Z"));
    EXPECT_TRUE(database.Content()->records.at(1).damaged);
}

TEST_F(BatchDatabase, ALockAFullDiskOrATornEndCostsNoRecord)
{
    ASSERT_TRUE(FileBatchRecord(path, Record("A")));
    const QByteArray before = ReadTestFile(path);
    {
        const platform::File lock = BatchDBManager(path).LockDatabase();
        EXPECT_FALSE(database.Append(Record("B")));
    }
    {
        const FileSizeLimit fullDisk(before.size() + 20);
        EXPECT_FALSE(database.Append(Record("B")));
    }
    EXPECT_EQ(ReadTestFile(path), before);
    WriteTestFile(path, before + "#BATCH\r\nG:12");
    EXPECT_TRUE(database.Append(Record("B")));
    EXPECT_EQ(database.FindBatches("*").size(), 2u);

    WriteTestFile(path, "something else");
    EXPECT_FALSE(FileBatchRecord(path, Record("C")));
    EXPECT_EQ(ReadTestFile(path), "something else");
}

TEST_F(BatchDatabase, TwoProgramsFilingAndChangingAtOnceLoseNothing)
{
    constexpr int Each = 15;
    const auto work = [this](const QString& prefix) {
        bool done = true;
        for (int number = 0; number < Each; ++number) {
            BatchFileInfo record = Record(prefix + QString::number(number));
            record.guid = QUuid::createUuidV5({}, record.name);
            done &= FileBatchRecord(path, record) && BatchDBManager(path).SetBatchInfo(record.name, "Seen", "yes");
        }
        return done;
    };
    const pid_t other = fork();
    if (other == 0)
        _exit(work("B") ? 0 : 1);
    EXPECT_TRUE(work("A"));
    int status = -1;
    waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_THAT(database.FindBatches("*"),
                testing::AllOf(testing::SizeIs(2 * Each),
                               testing::Each(testing::Field(&BatchFileInfo::identifiers, testing::SizeIs(2)))));
}

TEST(BatchDisplay, EveryTextOfTheUsersFilterMustPass)
{
    const std::pair<BatchDisplayFilter, bool> cases[] = {
        {{"", "", "", ""}, true},      {{"hall 1", "", "", ""}, true},       {{"Hall 2;Hall 1/O*", "", "", ""}, true},
        {{"Oven", "", "", ""}, false}, {{"", "LOT?", "bread", "Mü*"}, true}, {{"", "LOT", "", ""}, false},
        {{"", "", "Cake", ""}, false}, {{"", "", "", "Customer"}, false},
    };
    for (const auto& [filter, shown] : cases)
        EXPECT_EQ(BatchViewFilter({filter}).Shows(Record("LOT1")), shown) << &filter - &cases[0].first;
}

TEST(BatchPaths, NoNameLeadsOutOfTheBatchFolder)
{
    EXPECT_EQ(MakeBatchFilePath("/b", "a/b:c.PRO"), "/b/a_b_c.baf");
    EXPECT_EQ(MakeBatchFilePath("/b", "..\\..\\($WORKDIR)*"), "/b/.._.._(_WORKDIR)_.baf");
    EXPECT_EQ(ConfineBatchFilePath("/b", "bare"), "/b/bare.BAF");
    EXPECT_EQ(ConfineBatchFilePath("/b", "/b/2024/x.baf"), "/b/2024/x.baf");
    EXPECT_EQ(ConfineBatchFilePath("/b", "/b/../etc/x.baf"), "/b/x.baf");
}

} // namespace
