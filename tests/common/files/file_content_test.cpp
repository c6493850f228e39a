#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "support/file_size_limit.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <QDir>

#include <gmock/gmock.h>

namespace {

const QByteArray AbcTrailer = "\xFF\x01\x55\xC8"
                              "000004957\n";

QString Make(const QString& name, const QByteArray& content)
{
    WriteTestFile(TestPath(name), content);
    return TestPath(name);
}

/// Several blocks long, and no block looks like another.
QByteArray LongContent()
{
    QByteArray content;
    for (int i = 0; content.size() < 600'000; ++i)
        content += QByteArray::number(i) + ',';
    return content;
}

} // namespace

TEST(FileContent, CopiesAndAppendsRanges)
{
    ScriptedPrompts prompts;
    const QByteArray content = LongContent();
    const QString source = Make("source", content);
    const QString target = TestPath("target");
    EXPECT_EQ(CopyFileRange(source, target, 0, 0), FILE_OK);
    EXPECT_FALSE(QFile::exists(target));
    EXPECT_EQ(CopyFileRange(source, target, 100, 300'000), FILE_OK);
    EXPECT_TRUE(ReadTestFile(target) == content.mid(100, 300'000));

    prompts.cancelAtPercent = 0;
    EXPECT_EQ(CopyFileWithSpaceCheck(target, source, ErrorMode::Silent, 300'100, 0, true), FILE_OK);
    EXPECT_TRUE(ReadTestFile(target) == content.mid(100));
    EXPECT_EQ(prompts.progressCaptions, QStringList{"Appending data..."});

    EXPECT_EQ(CopyFileRange(source, source), FILE_ERROR);
    EXPECT_TRUE(ReadTestFile(source) == content);
}

TEST(FileContent, CutsInsertsAndOverwrites)
{
    const QString target = Make("target", "0123456789");
    const QString source = Make("source", "abc");
    EXPECT_EQ(CutFileRange(target, 2, 3), FILE_OK);
    EXPECT_EQ(ReadTestFile(target), "0156789");
    EXPECT_EQ(CutFileRange(target, 5, 50), FILE_OK);
    EXPECT_EQ(CutFileRange(target, 50, 5), FILE_OK);
    EXPECT_EQ(InsertFileIntoFile(target, source, ErrorMode::Silent, 2), FILE_OK);
    EXPECT_EQ(ReadTestFile(target), "01abc567");
    EXPECT_EQ(InsertFileIntoFile(target, source, ErrorMode::Silent, 0), FILE_OK);
    EXPECT_EQ(OverwriteFileAt(target, source, 10), FILE_OK);
    EXPECT_EQ(OverwriteFileAt(target, Make("empty", ""), 0), FILE_ERROR);
    EXPECT_EQ(ReadTestFile(target), "abc01abc56abc");

    const QByteArray content = LongContent();
    EXPECT_EQ(CutFileRange(Make("long", content), 10, 7), FILE_OK);
    EXPECT_TRUE(ReadTestFile(TestPath("long")) == content.left(10) + content.mid(17));
}

TEST(FileContent, AFullDiskIsReportedAndShortensNothing)
{
    TestClock clock;
    ScriptedPrompts prompts;
    const QByteArray old(100, 'o');
    const QString target = Make("target", old);
    const QString source = Make("source", QByteArray(200, 's'));
    const QString large = Make("large", QByteArray(5'000'000, 's')); // Another thread copies it.
    const FileSizeLimit full(50);

    for (const QString& copied : {source, large})
        EXPECT_EQ(CopyFileRange(copied, target, 0, ToEndOfFile, ErrorMode::Show), FILE_ERROR);
    EXPECT_EQ(prompts.shown, QStringList({"Disk full!", "Disk full!"}));
    EXPECT_EQ(CopyFileWithSpaceCheck(target, source), FILE_ERROR);
    EXPECT_EQ(InsertFileIntoFile(target, source, ErrorMode::Silent, 10), FILE_ERROR);
    EXPECT_EQ(OverwriteFileAt(target, source, 60), FILE_ERROR);
    EXPECT_EQ(CutFileRange(target, 40, 10), FILE_ERROR);
    EXPECT_FALSE(AppendTextToFile(target, "more"));
    EXPECT_FALSE(AppendFileCrc(target, false));
    EXPECT_FALSE(AppendToCrcFile(target, "more"));
    EXPECT_EQ(ReadTestFile(target), old);
}

TEST(CrcTrailer, VerifiesInEveryMode)
{
    const std::pair<QByteArray, const char*> cases[] = {
        // full, tolerant, presence, strict
        {"abc" + AbcTrailer, "1111"},
        {"abd" + AbcTrailer, "0010"},
        {"abc4957", "1100"},
        {"abd4957", "0100"},
        {"ab", "0100"},
        {"", "1110"},
    };
    for (const auto& [content, expected] : cases) {
        QByteArray results;
        for (const CrcCheck check : {CrcCheck::Full, CrcCheck::Tolerant, CrcCheck::Presence, CrcCheck::Strict})
            results += VerifyFileCrc(Make("f", content), check) ? '1' : '0';
        EXPECT_EQ(results, expected) << content.toHex().constData();
    }
    EXPECT_TRUE(VerifyFileCrc(TestPath("missing"), CrcCheck::Full));
    EXPECT_FALSE(VerifyFileCrc(TestPath("missing"), CrcCheck::Strict));
}

TEST(CrcTrailer, IsAddedRenewedAndStripped)
{
    const QString path = TestPath("f");
    EXPECT_TRUE(AppendToCrcFile(path, "a"));
    EXPECT_TRUE(AppendToCrcFile(path, "bc"));
    EXPECT_TRUE(AppendFileCrc(path, true));
    EXPECT_EQ(ReadFileToBuffer(path, true), "abc" + AbcTrailer);
    EXPECT_TRUE(AppendFileCrc(path, false));
    StripFileCrc(path, true);
    EXPECT_EQ(ReadTestFile(path), "abc" + AbcTrailer);

    StripFileCrc(Make("f", "abc4957"), true);
    EXPECT_EQ(ReadTestFile(path), "abc4957");
    StripFileCrc(path, false);
    EXPECT_EQ(ReadTestFile(path), "abc");
    EXPECT_EQ(ReadFileToBuffer(path, true), "");
}

TEST(CrcTrailer, IsExtendedInPlaceWithoutVouchingForWhatWasAltered)
{
    const QString path = TestPath("f");
    EXPECT_TRUE(ExtendCrcFile(path, "a"));
    EXPECT_TRUE(ExtendCrcFile(path, "bc"));
    EXPECT_EQ(ReadTestFile(path), "abc" + AbcTrailer);
    {
        const FileSizeLimit full(20);
        EXPECT_FALSE(ExtendCrcFile(path, "more"));
    }
    EXPECT_EQ(ReadTestFile(path), "abc" + AbcTrailer);

    EXPECT_TRUE(ExtendCrcFile(Make("altered", "abd" + AbcTrailer), "e"));
    EXPECT_FALSE(VerifyFileCrc(TestPath("altered"), CrcCheck::Full));
    EXPECT_TRUE(ExtendCrcFile(Make("torn", "line\nli"), "new\n"));
    EXPECT_TRUE(ReadTestFile(TestPath("torn")).startsWith("line\nli\r\nnew\n"));
    EXPECT_TRUE(VerifyFileCrc(TestPath("torn"), CrcCheck::Full));
}

TEST(CrcTrailer, AFileThatCannotBeReadIsNotRewritten)
{
    // A link to itself fails to open, even for root, and could still be replaced.
    QFile::link(TestPath("loop"), TestPath("loop"));
    EXPECT_FALSE(AppendToCrcFile(TestPath("loop"), "data"));
    EXPECT_FALSE(VerifyFileCrc(TestPath("loop"), CrcCheck::Tolerant));
    EXPECT_TRUE(QFileInfo(TestPath("loop")).isSymLink());
}
