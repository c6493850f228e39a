#include "common/compression/lzo_buffer.h"
#include "common/compression/ppm_file.h"
#include "support/test_folder.h"

#include <QCryptographicHash>
#include <QFile>
#include <gtest/gtest.h>

#include <random>

namespace {

/// Table lines, noise and runs: enough to rescale frequencies and to exhaust a model of 1 MiB several times.
QByteArray MixedSample(int size)
{
    std::mt19937 random(7);
    QByteArray sample;
    while (sample.size() < size) {
        for (int line = 0; line < 300; ++line)
            sample += "Channel " + QByteArray::number(line % 7) + ";" + QByteArray::number(random() % 9000) + "\r\n";
        for (int count = 0; count < 3000; ++count)
            sample += static_cast<char>(random());
        sample += QByteArray(900, static_cast<char>(random() % 4));
    }
    return sample.left(size);
}

QByteArray PpmHeader(const QByteArray& name)
{
    return QByteArray("PPMD_A\x04\x00", 8) + static_cast<char>(name.size()) + QByteArray(3, '\0') + name;
}

QByteArray PpmStreamOf(const QByteArray& plain)
{
    const QString path = TestPath("plain.txt");
    WriteTestFile(path, plain);
    EXPECT_TRUE(CompressFileToPpm(path));
    const QByteArray packed = ReadTestFile(path + ".ppm");
    EXPECT_TRUE(packed.startsWith(PpmHeader(path.toLatin1())));
    return packed.mid(PpmHeader(path.toLatin1()).size());
}

TEST(Lzo, PacksBehindALengthHeader)
{
    const QByteArray literal = QByteArray::fromHex("0300000000000000 14616263 110000");
    EXPECT_EQ(CompressBuffer("abc").value(), literal);
    for (const QByteArray& plain : {QByteArray(), MixedSample(100'000), QByteArray(5'000'000, '\0')})
        EXPECT_TRUE(UncompressBuffer(CompressBuffer(plain).value()).value() == plain);
}

TEST(Lzo, RefusesDamagedFrames)
{
    const QByteArray packed = CompressBuffer(MixedSample(0x210)).value();
    for (qsizetype size = 0; size < packed.size(); ++size)
        ASSERT_FALSE(UncompressBuffer(packed.left(size))) << size;
    for (const auto& [index, byte] : {std::pair(0, 0x0F), {0, 0x11}, {3, 0x7F}, {4, 1}}) {
        QByteArray damaged = packed;
        damaged[index] = static_cast<char>(byte);
        EXPECT_FALSE(UncompressBuffer(damaged)) << index;
    }
}

TEST(Ppm, WritesTheVariantHStream)
{
    // 7-Zip's PPMd decoder restores the sample from the stream with this sum.
    const QByteArray stream = PpmStreamOf(MixedSample(600'000));
    EXPECT_EQ(QCryptographicHash::hash(stream, QCryptographicHash::Md5).toHex(), "a8b1f20f1f1e25e109ac5c0f06e4f4c6");
}

TEST(Ppm, RestoresFiles)
{
    for (const int size : {0, 1, 65536, 600'000}) {
        PpmStreamOf(MixedSample(size));
        ASSERT_TRUE(ExpandPpmFile(TestPath("plain.txt.ppm"), TestPath("copy")));
        EXPECT_TRUE(ReadTestFile(TestPath("copy")) == MixedSample(size)) << size;
    }
}

TEST(Ppm, TheStoredNameCannotLeaveTheFolder)
{
    const QByteArray stream = PpmStreamOf("content");
    for (const QByteArray name : {"..\\out.txt", "../out.txt", "C:\\a\\out.txt", "C:out.txt"}) {
        WriteTestFile(TestPath("inner/file.ppm"), PpmHeader(name) + stream);
        ASSERT_TRUE(ExpandPpmFile(TestPath("inner/file.ppm")));
        EXPECT_EQ(ReadTestFile(TestPath("inner/out.txt")), "content");
        EXPECT_TRUE(QFile::remove(TestPath("inner/out.txt")));
        EXPECT_FALSE(QFile::exists(TestPath("out.txt")));
    }
}

TEST(Ppm, ADamagedFileLeavesTheTargetAlone)
{
    const QByteArray sound = PpmHeader("name") + PpmStreamOf(MixedSample(9000));
    const auto with = [&sound](int index, char byte) { return QByteArray(sound).replace(index, 1, &byte, 1); };
    WriteTestFile(TestPath("target"), "old");
    for (const QByteArray& damaged : {with(5, 'B'), with(6, 0), with(6, 65), with(10, 1), with(11, 0x7F), sound.left(9),
                                      sound.chopped(1), with(500, 0)}) {
        WriteTestFile(TestPath("damaged.ppm"), damaged);
        EXPECT_FALSE(ExpandPpmFile(TestPath("damaged.ppm"), TestPath("target")));
        EXPECT_EQ(ReadTestFile(TestPath("target")), "old");
    }
    EXPECT_FALSE(CompressFileToPpm(TestPath("missing")));
    EXPECT_FALSE(QFile::exists(TestPath("missing.ppm")));
}

} // namespace
