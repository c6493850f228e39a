#include "common/binary_io.h"
#include "common/format.h"

#include <gtest/gtest.h>

TEST(Format, FollowsPrintfWithLongsOf32Bits)
{
    EXPECT_EQ(Format("%5d|%-4d|%04X|%+d|%.3d|%%", 42, 7, 0xBEEF, 1, 5), "   42|7   |BEEF|+1|005|%");
    EXPECT_EQ(Format("%ld %lX %lu %hd", 0xFFFFFFFFu, -1, -2, 65535), "-1 FFFFFFFF 4294967294 -1");
    EXPECT_EQ(Format("%I64d %lld", -5000000000LL, 5000000000LL), "-5000000000 5000000000");
    EXPECT_EQ(Format("%lf %8.2f %g %.*f %e", 1.5, -2.125f, 1e-5, 1, 0.25, 1234.5),
              "1.500000    -2.12 1e-05 0.2 1.234500e+03");
    EXPECT_EQ(Format("%-4s|%3s|%.2s|%c", "°C", QString("a"), QByteArray("\x80xy"), 'z'), "°C  |  a|€x|z");
}

TEST(Format, SurvivesPatternsThatDoNotFitTheirArguments)
{
    EXPECT_EQ(Format("SR%02s %002s%3s", "1", "2", "3"), "SR01 02  3");
    EXPECT_EQ(Format("%s and %s", "one"), "one and ");
    EXPECT_EQ(Format("%s %d %f %d", 3, 2.9, 1, "text"), "3 2 1.000000 text");
    EXPECT_EQ(Format("100 %! %n %", 1), "100 %! %n %");
    EXPECT_LT(Format("%999999999999d", 1).size(), 10000);
}

TEST(CodePage, CarriesEveryByteAndMarksWhatItLacks)
{
    QByteArray all;
    for (int code = 0; code < 256; ++code)
        all += static_cast<char>(code);
    EXPECT_EQ(ToCodePage(FromCodePage(all)), all);
    EXPECT_EQ(ToCodePage(QString("€ä–Ω")), QByteArray("\x80\xE4\x96?"));
}

TEST(BinaryFields, AreLittleEndianAndNeverReadPastTheEnd)
{
    ByteWriter writer;
    writer.Put<std::uint16_t>(0x1234);
    writer.Put<float>(1);
    writer.PutText("abcdef", 4);
    ASSERT_EQ(writer.Bytes().toHex(), "34120000803f61626300");

    ByteReader reader(writer.Bytes());
    reader.Skip(6);
    EXPECT_EQ(reader.GetText(4), "abc");
    EXPECT_TRUE(reader.IsOk());
    EXPECT_EQ(reader.Get<std::int32_t>(), 0);
    EXPECT_FALSE(reader.IsOk());
}
