#include "support/child_process.h"
#include "support/example_folder.h"

#include <QDirIterator>
#include <QElapsedTimer>

#include <gmock/gmock.h>

#include <csignal>

namespace {

class Service : public testing::Test {
protected:
    std::unique_ptr<ChildProcess> Start() const
    {
        return std::make_unique<ChildProcess>(ProgramFolderOfBuild() + "/zelk",
                                              QStringList{"--ini", example.keyFile, "-SERVICE"});
    }

    bool RecordsMoreThan(qsizetype bytes) const
    {
        return Eventually([&] { return example.Data().size() > bytes; });
    }

    void ExpectSoundData() const
    {
        const DecodedFile file = example.Recorded();
        EXPECT_EQ(file.fault, "");
        EXPECT_TRUE(std::ranges::is_sorted(file.blocks, {}, &DecodedBlock::time));
    }

    const ExampleFolder example{"0.01"};
};

} // namespace

TEST_F(Service, AStopWritesEveryScanAndEndsInOrder)
{
    const auto service = Start();
    ASSERT_TRUE(RecordsMoreThan(0));
    const qsizetype written = example.Data().size();
    QThread::msleep(300);
    EXPECT_EQ(service->Terminate(), 0);

    ExpectSoundData();
    EXPECT_GT(example.Data().size(), written) << "the buffered scans";
    EXPECT_FALSE(QFile::exists(example.Path("#autostart.inf")));
}

TEST_F(Service, ResumesAfterAKillWithItsDataIntactEvenWhenTheLastBlockIsTorn)
{
    auto service = Start();
    ASSERT_TRUE(RecordsMoreThan(0));
    service->Kill();
    const QByteArray before = example.Data();
    WriteTestFile(example.Path("Demo.dat"), before + "torn");
    // Only the list of running projects is to bring it back.
    ASSERT_TRUE(QFile::remove(example.Path("Demo.prl")));

    service = Start();
    ASSERT_TRUE(RecordsMoreThan(before.size() + 100));
    EXPECT_EQ(service->Terminate(), 0);
    EXPECT_TRUE(example.Data().startsWith(before));
    ExpectSoundData();
}

TEST_F(Service, ResumesWhereverInItsStartAKillFindsIt)
{
    QElapsedTimer timer;
    timer.start();
    auto service = Start();
    ASSERT_TRUE(Eventually([this] { return QFile::exists(example.Path("#autostart.inf")); }) && RecordsMoreThan(0));
    const qint64 startMilliseconds = timer.elapsed();
    service->Kill();
    ASSERT_TRUE(QFile::remove(example.Path("Demo.prl")));

    constexpr int Kills = 20;
    QByteArray before = example.Data();
    for (int kill = 1; kill <= Kills; ++kill) {
        service = Start();
        QThread::msleep(startMilliseconds * kill / Kills);
        service->Kill();
        ASSERT_TRUE(example.Data().startsWith(before)) << kill;
        if (example.Recorded().fault.empty())
            before = example.Data();
    }

    service = Start();
    ASSERT_TRUE(RecordsMoreThan(before.size()));
    EXPECT_EQ(service->Terminate(), 0);
    ExpectSoundData();
}

TEST_F(Service, ACrashLeavesAReportAndTheListToResumeFrom)
{
    const auto service = Start();
    ASSERT_TRUE(RecordsMoreThan(0));
    ::kill(service->Process().processId(), SIGSEGV);
    ASSERT_TRUE(service->Process().waitForFinished());
    EXPECT_EQ(service->Process().exitCode(), 1);

    QDirIterator logs(example.folder, {"zelklog2.txt"}, QDir::Files, QDirIterator::Subdirectories);
    ASSERT_TRUE(logs.hasNext());
    EXPECT_THAT(ReadTestFile(logs.next()).toStdString(),
                testing::ContainsRegex("ACCESS_VIOLATION.* main \\+ .*Buffered traces.*InitInstance"));
    EXPECT_THAT(ReadTestFile(example.Path("#autostart.inf")).toStdString(), testing::HasSubstr("Demo.pro"));
}

TEST_F(Service, ASecondStartIsRefusedAndLeavesTheFirstAlone)
{
    const auto first = Start();
    ASSERT_TRUE(RecordsMoreThan(0));
    const auto listing = [this] {
        QStringList files;
        for (QDirIterator entry(example.folder, QDir::Files, QDirIterator::Subdirectories); entry.hasNext();)
            files += entry.next();
        return files.filter(QRegularExpression("#autostart|Backups|\\.at$"));
    };
    const QStringList before = listing();

    const auto second = Start();
    ASSERT_TRUE(second->Process().waitForFinished());
    EXPECT_EQ(second->Process().exitCode(), 1);
    EXPECT_EQ(listing(), before);
    EXPECT_EQ(first->Terminate(), 0);
    ExpectSoundData();
}
