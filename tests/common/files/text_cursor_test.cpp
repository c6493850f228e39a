#include "common/files/char_buffer.h"
#include "common/files/graphic_print_options.h"
#include "common/files/key_value.h"

#include <gmock/gmock.h>

namespace {

TextCursor CursorAt(QByteArrayView text)
{
    return TextCursor(text);
}

} // namespace

TEST(TextCursor, TokensStopWhereTheyShould)
{
    EXPECT_EQ(CursorAt("abc;def\r\n").ScanToken(';'), "abc");
    EXPECT_EQ(CursorAt("abc;def\r\n").ScanToken(), "abc;def");
    EXPECT_EQ(CursorAt("abc;def").ScanToken(0, 2), "ab");
    EXPECT_EQ(CursorAt("ab\r\ncd;x").ScanToken(-';'), "ab\r\ncd");
    EXPECT_EQ(CursorAt(QByteArrayView("a\0b", 3)).Rest().size(), 1);

    TextCursor cursor = CursorAt("x=1\r\n\xB0"
                                 "C");
    EXPECT_EQ(cursor.TakeLine('='), "x");
    EXPECT_EQ(cursor.TakeText(), "°C");
    EXPECT_EQ(cursor.TakeLine(), "");
}

TEST(TextCursor, Skips)
{
    TextCursor cursor = CursorAt("ab;c,d  e,f,7,");
    EXPECT_FALSE(cursor.SkipToChar(',', ';'));
    EXPECT_EQ(cursor.Peek(), ';');
    EXPECT_TRUE(cursor.SkipToChar(',', '\n'));
    cursor.SkipWord();
    EXPECT_EQ(cursor.Peek(), 'e');
    cursor.SkipToDigit(',');
    EXPECT_EQ(cursor.Peek(), '7');
    EXPECT_FALSE(cursor.SkipPastChar(','));
    EXPECT_TRUE(cursor.AtEnd());
}

TEST(KeyValue, TheValueIsOnTheNextLine)
{
    const QByteArray text = "\x01SPEED: ignored\n 42.5\r\nNAME:\r\nOven 1\r\nLAST:";
    EXPECT_EQ(FindKeyValue(text, "SPEED:")->IntValue(), 42);
    EXPECT_EQ(FindKeyValue(text, "NAME:")->TextValue(), "Oven 1");
    EXPECT_EQ(FindKeyValue(text, "LAST:")->IntValue(), 0);
    EXPECT_FALSE(FindKeyValue(text, "speed:"));

    TextCursor cursor(text);
    const QByteArray line = cursor.TakeLine();
    int number = -1;
    EXPECT_FALSE(ReadIntAfterKey(cursor, line, "SPEED:", number));
    EXPECT_TRUE(ReadIntAfterKey(cursor, line, "\x01SPEED:", number));
    EXPECT_EQ(number, 42);
    EXPECT_TRUE(cursor.StartsWith("NAME:"));
}

TEST(CharBuffer, EditsInPlace)
{
    QByteArray buffer = "  12.500\r\nrest";
    CutAtLineEnd(buffer);
    TrimLeadingBlanks(buffer);
    EXPECT_EQ(TrimTrailingChar(buffer, '0'), 3);
    PutAt(buffer, "75 V", 3);
    EXPECT_EQ(buffer, "12.75 V");
}

TEST(GraphicPrintOptions, TextsStayInTheirFieldsWithAndWithoutAChannelList)
{
    EXPECT_EQ(GraphicPrintOptions().Write(), "0,0,1,10,1,1,0,0,0,0,0\n\n\n\n\n");
    const GraphicPrintOptions all = {.printLayoutFile = "a4.spl", .windowLayout = "Main", .printer = "Büro"};
    GraphicPrintOptions listed = all;
    listed.channelSelection = GraphicPrintOptions::ChannelSelection::Listed;
    listed.channels = {3, 7};
    listed.timeRange = 2.5;
    EXPECT_EQ(listed.Write(), "1,0,1,2.5,1,1,0,0,0,0,0\n2,0,0,0\n3\n7\nMain\na4.spl\nB\xFCro\n\n");

    const QByteArray text = all.Write() + listed.Write() + "1,0\n2000000000\n5\n";
    TextCursor cursor(text);
    GraphicPrintOptions read[3];
    for (GraphicPrintOptions& options : read)
        options.ReadFromText(cursor);
    EXPECT_EQ(read[0], all);
    EXPECT_EQ(read[1], listed);
    EXPECT_THAT(read[2].channels, testing::ElementsAre(5));
}
