#include "common/strings/exported_text.h"

#include "common/files/text_cursor.h"
#include "common/strings/hex_text.h"
#include "support/qt_printers.h"

#include <gtest/gtest.h>

TEST(StoredText, EscapesOnlyWhatTheCodePageLacks)
{
    EXPECT_EQ(ToStoredText("kΩ? °€"), "k\x81u03A9? \xB0\x80");
    for (const QString text : {"Печь 1", "Ω", "a🙂b", "\u0081u12"}) {
        EXPECT_EQ(FromStoredText(ToStoredText(text)), text);
        EXPECT_EQ(UnscrambleFromHex(ScrambleToHex(text)), text);
    }
    QByteArray everyByte;
    for (int code = 0; code < 256; ++code)
        everyByte += static_cast<char>(code);
    EXPECT_EQ(ToStoredText(FromStoredText(everyByte)), everyByte);
    EXPECT_EQ(FromStoredText("\x81u000A\x81u002F").size(), 12) << "no escape gives a separator";
}

TEST(StoredText, LimitsCutNoLetterInTwo)
{
    const QByteArray line = ToStoredText("aПечь");
    EXPECT_EQ(TextCursor(line).TakeText(0, 3), "aПе");
    EXPECT_EQ(FromStoredText(ToStoredText("aПечь", 12)), "aП");
}

TEST(ExportedText, IsUtf8OnlyWithALetterThatTheCodePageLacks)
{
    EXPECT_EQ(ToExportedText(QString("m³?")), "m\xB3?");
    EXPECT_EQ(ToExportedText(QString("m³ Ω")), "\xEF\xBB\xBFm³ Ω");
}
