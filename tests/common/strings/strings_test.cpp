#include "common/strings/characters.h"
#include "common/strings/hex_text.h"
#include "common/strings/identifiers.h"
#include "common/strings/number_lists.h"
#include "common/strings/sms_text.h"
#include "common/strings/string_helpers.h"
#include "common/strings/string_lists.h"
#include "common/strings/variant_variables.h"
#include "support/test_folder.h"

#include <QDateTime>
#include <gtest/gtest.h>

namespace {

TEST(Strings, MatchWildcards)
{
    for (const QString pattern : {"*.csv", "Data_????.csv", "D**v", "*a*2*4.*", "*?", "Data_2024.csv*"})
        EXPECT_TRUE(WildcardMatch(u"Data_2024.csv", pattern)) << pattern.toStdString();
    for (const QString pattern : {"data_*", "Data_???.csv", "", "*.cs", "Data_2024.csv?"})
        EXPECT_FALSE(WildcardMatch(u"Data_2024.csv", pattern)) << pattern.toStdString();
    EXPECT_TRUE(WildcardMatch(u"Öl_1", u"öL_*", true));
    EXPECT_FALSE(WildcardMatch(u"", u"*"));
    EXPECT_FALSE(WildcardMatch(QString(500, 'a'), QString("*a").repeated(40) + "b"));
}

TEST(Strings, FilterRowsFromLeftToRight)
{
    EXPECT_TRUE(MatchFilterExpression(u"", {}));
    EXPECT_TRUE(MatchFilterExpression(u"PUMP", {"x", "pump"}));
    EXPECT_FALSE(MatchFilterExpression(u"PUMP", {"PUMP 1"}));
    EXPECT_TRUE(MatchFilterExpression(u"*A* or *B* and *C*", {"a", "c"}));
    EXPECT_FALSE(MatchFilterExpression(u"*A* OR *B* AND *C*", {"a"}));
    EXPECT_TRUE(MatchFilterExpression(u"a AND ", {"a"}));
    EXPECT_FALSE(MatchFilterExpression(u" OR a", {"a"}));
    EXPECT_FALSE(MatchFilterExpression(u"*", {""}));
    EXPECT_TRUE(MatchFilterExpression(u" *a*  and  *b* ", {"a", "b"}));
}

TEST(Strings, ReplaceWithTextsOfOtherLengths)
{
    QString text = "C:\\Temp\\temp.txt";
    EXPECT_EQ(ReplaceNoCase(text, "TEMP", "Temporary"), 2);
    EXPECT_EQ(text, "C:\\Temporary\\Temporary.txt");
    EXPECT_EQ(ReplaceNoCase(text, "temporary", "x", false), 1);
    EXPECT_EQ(text, "C:\\x\\Temporary.txt");
    EXPECT_TRUE(TruncateAtLast(text, '\\'));
    DeleteThroughMarker(text, 1, '\\');
    InsertRepeated(text, 1, '.', 2);
    EXPECT_EQ(text, "C..x");

    text = "aaa";
    EXPECT_EQ(ReplaceText(text, "a", "aa"), 3);
    EXPECT_EQ(ReplaceText(text, "", "b"), 0);
    EXPECT_EQ(text, "aaaaaa");
    EXPECT_EQ(CountOccurrences(text, u"aaaa"), 1);
}

TEST(Strings, FindAndCut)
{
    EXPECT_EQ(ReverseFindString(u"abcAB", u"ab"), 0);
    EXPECT_EQ(ReverseFindNoCase(u"abcAB", u"ab", 99), 3);
    EXPECT_EQ(ReverseFindNoCase(u"abcAB", u"ab", 2), 0);
    EXPECT_EQ(FindCharNoCase(u"abcAB", 'a', 1), 3);
    EXPECT_EQ(FindBytes("abc", "bc"), 1);
    for (int index = 0; const char* field : {"a", "b", "", "d", ""})
        EXPECT_EQ(GetField(u"a;b;;d", ';', index++), field);
    EXPECT_EQ(ExtractBetween(u"<a> <b> <c", u"<", u">", 1), "b");
    EXPECT_EQ(ExtractBetween(u"<a> <b> <c", u"<", u">", 2), "");
    EXPECT_EQ(TextAfterKey(u"id: 5\r\n6", u"id:"), " 56");
    EXPECT_EQ(ShortenWithEllipsis("abcdef", 4), "abc...");
}

TEST(StringLists, SplitAndKeepUnique)
{
    EXPECT_EQ(SplitString(u"a,,b,", ','), (QStringList{"a", "", "b"}));
    EXPECT_EQ(SplitString(u"a,", ',', true), (QStringList{"a", ""}));
    EXPECT_EQ(SplitString(u"", ','), QStringList());
    EXPECT_EQ(SplitString(u"", ',', false, 2), (QStringList{"", ""}));

    QStringList names{"Gamma"};
    for (const char* name : {"beta", "Beta", "Beta", "zeta"})
        AddUniqueString(names, name, true);
    EXPECT_EQ(JoinStrings(names, ';', false), "beta;Beta;Gamma;zeta;");

    std::vector<PropertyString> properties;
    ParsePropertyPairs(properties, u"a|1|b|2|c", '|');
    EXPECT_EQ(GetPropertyValue(properties, u"b"), QString("2"));
    EXPECT_FALSE(GetPropertyValue(properties, u"c"));
}

TEST(NumberLists, ReadAndWriteRanges)
{
    EXPECT_EQ(ParseIntList(u"1, 3 ,5-7,9-8"), (std::vector{1, 3, 5, 6, 7}));
    EXPECT_EQ(ParseIntList(u" 1; 3 5 - 7;"), (std::vector{1, 3, 5, 6, 7}));
    EXPECT_EQ(ParseIntList(u"-2, -9,3-2147483647", -1, 3, -5), (std::vector{-3, 2, 3}));
    EXPECT_EQ(ParseIntList(u"0-2147483647").size(), MaxParsedListSize);
    EXPECT_EQ(JoinIntRanges(std::vector{1, 2, 3, 5, 7, 7, 10, 11}), "1-3,5,7,7,10,11");
    EXPECT_EQ(JoinUIntRanges(std::vector{1u, 2u, 3u}, true), "01-03");
    EXPECT_EQ(JoinIntList(std::vector{1, 2}, 10), "11,12");
}

TEST(NumberLists, SelectLines)
{
    const struct {
        QString text;
        bool zeroBased, applied;
        std::vector<unsigned> lines;
    } cases[] = {
        {"1-3,5", false, true, {1, 2, 3, 5}},
        {"1 - 3, 5", false, true, {1, 2, 3, 5}},
        {"3-1", false, true, {}},
        {"0", false, false, {}},
        {"0", true, true, {1}},
        {"2-", false, false, {}},
        {"8-20", false, true, {8, 9, 10}},
        {"2,x,4", false, true, {2}},
        {"1, 3 - 5 ,7; 9 10", false, true, {1, 3, 4, 5, 7, 9, 10}},
        {"11", false, false, {}},
        {"11-12", false, true, {}},
        {"1,", true, true, {2}},
        {"8-99", true, true, {9, 10}},
    };
    for (const auto& c : cases) {
        std::vector<std::uint8_t> selection;
        EXPECT_EQ(ParseRangeList(c.text, selection, 10, {c.zeroBased}), c.applied) << c.text.toStdString();
        EXPECT_EQ(NonZeroByteIndices(selection), c.lines) << c.text.toStdString();
    }

    std::vector<std::uint8_t> selection(4, 1);
    QString unknown;
    const RangeListOptions byName{false, true,
                                  [](const QString& name) { return int(QString("abcd").indexOf(name)) + 1; },
                                  [&](const QString& name) { unknown = name; }};
    EXPECT_TRUE(ParseRangeList(u"b-c,z,d", selection, 4, byName));
    EXPECT_EQ(NonZeroByteIndices(selection), (std::vector{1u, 4u}));
    EXPECT_EQ(unknown, "z");
}

TEST(HexText, ConvertsBytesEscapesAndFiles)
{
    EXPECT_EQ(TextToHex("ä€"), "E480");
    EXPECT_EQ(HexToText("e4804"), "ä€");
    EXPECT_EQ(HexToBytes("41zzF"), QByteArray("A\0\x0F", 3));

    QByteArray buffer = "a#4142#b## #1# #xy# #41";
    EXPECT_EQ(DecodeHexEscapes(buffer), 1);
    EXPECT_EQ(buffer, "aABb# #1# #xy# #41");

    ASSERT_TRUE(SaveHexAsFile("01ABFF", TestPath("picture")));
    EXPECT_EQ(ReadTestFile(TestPath("picture")), "\x01\xAB\xFF");
    EXPECT_EQ(LoadFileAsHex(TestPath("picture")), QByteArray("01ABFF"));
    EXPECT_FALSE(LoadFileAsHex(TestPath("missing")));
}

TEST(HexText, Scrambles)
{
    // The CRC of "abc" is 4957, so the key is A0.
    EXPECT_EQ(ScrambleToHex("abc"), "0103054957");
    EXPECT_EQ(UnscrambleFromHex("0103054957"), "abc");
    EXPECT_EQ(ScrambleToHex(""), "FFFF");
    EXPECT_EQ(UnscrambleFromHex("FFF"), "");

    QByteArray plain;
    for (int size = 0; size < 700; ++size) {
        ASSERT_EQ(UnscrambleBytesFromHex(ScrambleBytesToHex(plain).toLower()), plain);
        plain += static_cast<char>(size * 7);
    }
}

TEST(Identifiers, KeepTheirStoredForms)
{
    const QUuid guid(0xF234ABCD, 0x12, 0xF00D, 0, 1, 0xFF, 0, 0, 0, 0, 0x10);
    EXPECT_EQ(FormatGuid(guid), "f234abcd-12-f00d-0-1-ff-0-0-0-0-10");
    EXPECT_TRUE(ParseGuid(FormatGuid(guid)) == guid);
    EXPECT_EQ(FormatIpAddress(0xC0A80001), "192.168.0.1");
    EXPECT_EQ(ParseIpAddress(u"192.168.257"), 0xC0A80100);
}

TEST(Characters, HandleGermanLetters)
{
    EXPECT_TRUE(IsValidNameText(u"Größe_1 (§)"));
    EXPECT_FALSE(IsValidNameText(u"it's"));
    EXPECT_TRUE(IsValidNameText(u"it's", u"'"));
    EXPECT_EQ(UpperCaseWithUmlauts("größe µ"), "GRÖßE µ");
    EXPECT_EQ(ToGsmAlphabet("äöüÄÖÜß°C"), "{|~[\\^\x1E?C");
    EXPECT_EQ(ToGsmAlphabet("12 µS_m³ 5$ é ò \x1A\x1B [x] Ω"), "12 uS\x11m3 5\x02 \x05 o    (x) \x15");
    EXPECT_EQ(ToGsmAlphabet("a@b"), QByteArray("a\0b", 3));
}

TEST(Sms, DecodesAReceivedMessage)
{
    const QByteArray body = "040B919471123254F600004221423150904005E8329BFD06";
    const SmsMessageInfo message = DecodeSmsPdu("0791947101670000" + body);
    EXPECT_EQ(message.serviceCentre, "491710760000");
    EXPECT_EQ(message.sender, "49172123456");
    EXPECT_EQ(message.time, 1735063509);
    EXPECT_EQ(message.text, "hello");
    EXPECT_EQ(DecodeSmsPdu("00" + body).text, "hello");
    EXPECT_EQ(DecodeSmsPdu("FF91947").text, "");
}

TEST(VariantVariables, AreFoundInAnyCaseAndPrinted)
{
    std::vector<VariantVariableInfo> variables;
    EXPECT_TRUE(SetVariable(variables, "Speed", 1));
    EXPECT_FALSE(SetVariable(variables, "SPEED", 2.5, 7));
    EXPECT_FALSE(SetVariable(variables, "", 3));
    ASSERT_EQ(variables.size(), 1u);
    EXPECT_EQ(VariantToString(GetVariable(variables, u"speed").value()), "2.5");
    EXPECT_EQ(VariantToString(1002085.5), "1002085.5");
    EXPECT_EQ(VariantToString(12345.67), "12345.67");
    EXPECT_EQ(VariantToString(12345.67f), "12345.67");
    EXPECT_EQ(VariantToString(12012.35 + 3.11), "12015.46");
    for (const QVariant& measured : {QVariant(87.123451f), QVariant(87.123451), QVariant(87.1234512329)})
        EXPECT_EQ(VariantToString(measured), "87.1235");
    EXPECT_EQ(VariantToString(true), "-1");
    EXPECT_EQ(VariantToString(QDateTime({2024, 12, 24}, {13, 5, 9})), "24.12.2024 13:05:09");
    EXPECT_EQ(VariantToString(QStringList{"a"}), "");
}

} // namespace
