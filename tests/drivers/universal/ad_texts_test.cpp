// The texts of the universal command driver: commands, replies and stored settings.
#include "common/files/crc_trailer.h"
#include "drivers/universal/ad_command_text.h"
#include "drivers/universal/ad_editing.h"
#include "drivers/universal/ad_values.h"
#include "drivers/universal/http_reply.h"
#include "engine/settings/startup/startup_settings.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using enum ADLineType;
using testing::ElementsAre;

namespace {

constexpr float Error = -999;
constexpr float Unset = -888;

float Shown(DeviceScanValue value)
{
    return value.status == ValueStatus::Valid ? value.value : value.status == ValueStatus::Error ? Error : Unset;
}

QByteArray Written(const ADDeviceSettings& settings)
{
    LocalLinesWriter writer;
    settings.Write(writer);
    return writer.Bytes();
}

ADDeviceSettings Parsed(const QByteArray& text)
{
    ADDeviceSettings settings;
    LocalLinesReader reader(text);
    settings.Read(reader);
    return settings;
}

const QByteArray StoredSettings =
    "6\r\n1,3,10,1\r\nMEAS?\r\n2,5,10,12,0\r\n3,(2),,8,Temp,\xB0"
    "C,0\r\n0\r\n4,0.250000,0\r\n5,(1)V=,-4,3,5,4,59,0,1,0,0,0\r\nT\n\n\n"
    "#~PREPARECMD:\n1,13\nREM\n#~CLEANUPCMD:\n1,13\nLOC\n"
    "\001TAGS:\n300,0,0,0\n41\r\n56\r\n2C7E\r\n0A\r\n\r\n" +
    QByteArray("\r\n").repeated(299 * 5) +
    "\001ADSETTINGS:\n0,1,0,2,2,0,0,0,0,0,0,0\n\001DLLSETTINGS:\n1,0,0,0,0,0,0,0\nmeter.dll\n\n\n"
    "\001TESTCMD:\n2,10,0,0\n*IDN?\nA $$$\nB $$$\n";

} // namespace

TEST(UniversalTexts, BuildsCommands)
{
    DeviceSettings device;
    device.secAddress = 26;
    device.netAddress = "meter";
    device.address = 81;
    const auto build = [&](const QString& text, ADEndMode end = ADEndMode::None) {
        return ADBuildCommand({.text = text, .endMode = end, .endCharacter = 3}, device);
    };
    EXPECT_EQ(build("MEAS?[13][10]"), build("MEAS?", ADEndMode::CrLf));
    EXPECT_EQ(build("[SX4],[SD3],[a],[7", ADEndMode::Character), "001A,026,[a],[7\x03");
    EXPECT_EQ(build("#4100#,##,#414#"), QByteArray("A\0,#,#414#", 10));
    EXPECT_EQ(build("{\"ids\":[1,2]} [SET] [SD] [S] [S2]"), "{\"ids\":[1,2]} [SET] 26 26 26");
    EXPECT_TRUE(build("/v", ADEndMode::HttpGet).startsWith("GET /v HTTP/1.1\r\nHost: meter\r\n"));
    const QByteArray post = build("/v;a#3B#b;c", ADEndMode::HttpPost);
    EXPECT_TRUE(
        post.startsWith("POST /v HTTP/1.1\r\nHost: meter:81\r\nConnection: keep-alive\r\nContent-Length: 3\r\n"));
    EXPECT_TRUE(post.endsWith("\r\n\r\na;b"));
    EXPECT_EQ(build("/v", ADEndMode::HttpPost), "/v");
    EXPECT_EQ(ADBuildOutputCommand("[SD2] $$$ $$$[13]", 12.5, device), "26 12.5 12.5\r");
    EXPECT_EQ(ADBuildOutputCommand("SETV $$$.$$;", 12.5, device), "SETV 12.50;");
    EXPECT_EQ(ADBuildOutputCommand("FREQ $$$", 1234567, device), "FREQ 1234567");
    EXPECT_EQ(ADBuildOutputCommand("SETV $$$", 1234.567F, device), "SETV 1234.567");
    EXPECT_EQ(ADExpandCharCodes("[SX2][65]"), "[SX2]A");
}

TEST(UniversalTexts, CutsValuesAndNeverInventsAZero)
{
    const struct {
        QByteArray reply;
        const char* position;
        int length;
        float value;
    } cases[] = {
        {"T=  -12,5 C", "(1)T=", 8, -12.5},
        {"T=1;T=+ 2e1", "(2) T= ", 8, 20},
        {"Temp 1: 21.5 C, Temp 2: 22.5 C", "(1)Temp 2:", 8, 22.5},
        {"ABC1F2E", "3", -4, 7982},
        {"12345", "1", 2, 23},
        {"0\r\n", "0", 5, 0},
        {QByteArray(99, '0') + "7 8", "0", 150, 7},
        {QByteArray(99, '0') + "78", "0", 150, Error},
        {"9.5 13.1", "0", 5, 9.5},
        {"21.5,22.5", "0", 8, 21.5},
        {"12,34,56", "3", 2, 34},
        {"1,22,3", "(1),", 4, 22},
        {"T,21,5 C", "(1),", 8, 21.5},
        {"K\xFChlung=7", "(1)Kühlung=", 4, 7},
        {"Kühlung=7.5 °C", "(1)Kühlung=", 4, 7.5},
        {"12?73", "0", 5, Error},
        {"123456", "0", 5, Error},
        {"T=21.75;", "(1)T=", 4, 21.7f},
        {"---- 25", "0", 7, Error},
        {"T=   77", "(1)T=", 2, Error},
        {"", "0", 5, Error},
        {"12", "2", 5, Error},
        {"12", "-1", 5, Error},
        {"T=1", "(2)T=", 5, Error},
        {"T=OVER", "(1)T=", 5, Error},
        {"xyz", "0", -3, Error},
        {"9.9E37", "0", 6, Error},
        {"INF", "0", 6, Error},
        {"nan", "0", 6, Error},
    };
    for (const auto& test : cases) {
        const ADValuePlace place({.position = test.position, .length = test.length});
        EXPECT_EQ(Shown(ADEvaluateValue(place, test.reply)), test.value) << test.reply.constData();
    }
}

TEST(UniversalTexts, AValueMayEndWhereTheNextOneOfATelegramBegins)
{
    ADValuePlace first({.position = "0", .length = 5});
    EXPECT_EQ(Shown(ADEvaluateValue(first, "4012300456")), Error);
    first.isFollowed = true;
    EXPECT_EQ(Shown(ADEvaluateValue(first, "4012300456")), 40123);
    EXPECT_EQ(Shown(ADEvaluateValue(ADValuePlace({.position = "5", .length = 3}), "4012300456")), 4);
}

TEST(UniversalTexts, FindsTagsInAStream)
{
    DeviceScans scans;
    AllocateScanRecords(scans, 3);
    ADTagReader reader;
    reader.SetTags({{"a", "", "T=", "[13]"}, {}, {"b", "", "A~(2),", ";"}, {"c", "", "~~", "|"}});
    const auto feed = [&](const QByteArray& text) {
        const ScanRecord record = GetScanRecord(scans, 0);
        reader.ADEvaluateTags(text, record);
        return std::vector{Shown(GetScanValue(record, 0)), Shown(GetScanValue(record, 1)),
                           Shown(GetScanValue(record, 2))};
    };
    EXPECT_THAT(feed("T=1.5\rT=2.5\rT=3"), ElementsAre(2.5, Unset, Unset));
    EXPECT_THAT(feed("4\rA,1,22,3;~7~~88|"), ElementsAre(34, 22, 88));
    EXPECT_THAT(feed("A,19;"), ElementsAre(34, 22, 88)) << "the second comma is missing";
    for (const auto& [text, value] :
         {std::pair("12,34", 12.34f), {"-   0.12", -0.12f}, {"9.5 13.1 C", 9.5f}, {"1,234.5", Error}, {" +7\t", 7.0f}})
        EXPECT_THAT(feed(QByteArray("T=") + text + "\r"), ElementsAre(value, 22, 88)) << text;
    EXPECT_THAT(feed("T=--.-\rT=5"), ElementsAre(Error, 22, 88));
    EXPECT_THAT(feed(QByteArray(50000, '5')), ElementsAre(Error, 22, 88));
    EXPECT_THAT(feed("\r" + QByteArray(1, '\0') + "T=66\r"), ElementsAre(66, 22, 88));
    ADTagReader longPattern;
    longPattern.SetTags({{"t", "", "Temperature=", ";"}});
    for (const int value : {1, 2, 3}) {
        longPattern.ADEvaluateTags(FormatBytes("Temperature=%d;", value), GetScanRecord(scans, 0));
        EXPECT_EQ(Shown(GetScanValue(GetScanRecord(scans, 0), 0)), value);
    }
    feed("T=66\r");
    ChangeStartupSettings([](StartupSettings& startup) { startup.deviceMode.Set(DeviceMode::AdvantechReplyEndsAtZ); });
    EXPECT_THAT(feed("T=77\r"), ElementsAre(66, 22, 88));
    EXPECT_THAT(feed("Z"), ElementsAre(77, 22, 88));
}

TEST(UniversalTexts, TagsWithUmlautsSuitDevicesOfBothEncodings)
{
    ADTagReader reader;
    reader.SetTags({{"t", "", "Kühlung=", "°C"}, {"p", "", "P=", ";"}});
    for (const QByteArray& text : {QByteArray("Kühlung=5°C P=6;"), ToCodePage("Kühlung=5°C P=6;")}) {
        DeviceScans scans;
        AllocateScanRecords(scans, 2);
        reader.ADEvaluateTags(text, GetScanRecord(scans, 0));
        EXPECT_EQ(Shown(GetScanValue(GetScanRecord(scans, 0), 0)), 5) << text.constData();
        EXPECT_EQ(Shown(GetScanValue(GetScanRecord(scans, 0), 1)), 6) << text.constData();
    }
}

TEST(UniversalTexts, AnHttpReplyIsCompleteWithItsLastByte)
{
    const QByteArray ok = "HTTP/1.1 200 OK\r\n";
    const QByteArray chunked = ok + "Transfer-Encoding: chunked\r\n\r\n";
    const std::pair<QByteArray, QByteArray> cases[] = {
        {ok + "content-length: 10\r\n\r\n0123456789", "0123456789"},
        {ok + "Content-Length: 0\r\n\r\n", ok + "Content-Length: 0\r\n\r\n"},
        {chunked + "2;x=1\r\nab\r\nA\r\nc\r\n0\r\n\r\nde\r\n0\r\nTrailer: 1\r\n\r\n", "ab\nc\r\n0\r\n\r\nde\n"},
        {chunked + "3\r\nt=-\r\n2\r\n21\r\n1\r\n.\r\n2\r\n5e\r\n1\r\n1\r\n4\r\nend=\r\n1\r\n7\r\n0\r\n\r\n",
         "t=-21.5e1\nend=\n7\n"},
        {"HTTP/1.1 503 Busy\r\nContent-Length: 3\r\n\r\n503", ""},
        {"HTTP/1.1 503 Busy\r\n\r\n", ""},
        {"HTTP/1.1 204 No Content\r\n\r\n", ""},
        {"HTTP/1.1 302 Found\r\nContent-Length: 3\r\n\r\n302", ""},
        {ok + "Content-Encoding: gzip\r\nContent-Length: 4\r\n\r\n1234", ""},
        // One stored block without a header.
        {ok + "Content-Encoding: deflate\r\nContent-Length: 7\r\n\r\n" + QByteArray::fromHex("010200FDFF3432"), "42"},
    };
    for (const auto& [bytes, content] : cases) {
        for (qsizetype size = 0; size < bytes.size(); ++size)
            ASSERT_FALSE(ParseHttpReply(bytes.first(size))) << bytes.first(size).constData();
        EXPECT_EQ(ParseHttpReply(bytes).value().content, content);
    }
    using enum HttpConnection;
    const QByteArray unannounced = ok + "Content-Type: text/plain\r\n\r\nt=21";
    EXPECT_FALSE(ParseHttpReply(unannounced));
    EXPECT_EQ(ParseHttpReply(unannounced + ".5", Ended).value().content, "t=21.5");
    EXPECT_TRUE(ParseHttpReply(unannounced, Ended)->closesConnection);
    EXPECT_FALSE(ParseHttpReply(ok + "Content-Length: 5\r\n\r\nt=21", Ended)) << "it broke off";
    for (const QByteArray& bytes : {ok + "Content-Length: -5\r\n\r\n", chunked + "7FFFFFFFFFFFFFFF\r\nab\r\n0\r\n\r\n",
                                    chunked + "-2\r\nab\r\n0\r\n\r\n", chunked + "zz\r\n\r\n"})
        EXPECT_FALSE(ParseHttpReply(bytes));
}

TEST(UniversalTexts, SettingsSurviveByteForByte)
{
    ADDeviceSettings settings = Parsed(StoredSettings);
    EXPECT_EQ(Written(settings), StoredSettings);
    EXPECT_EQ(settings.commands[2].position, "(2),");
    EXPECT_EQ(settings.tags[0], (ADTagInfo{"A", "V", ",~", "\n"}));
    EXPECT_THAT(settings.outputCommands, ElementsAre("A $$$", "B $$$"));
    QStringList channels;
    for (const DeviceChannelInfo& channel : ADListChannels(settings))
        channels += channel.name + channel.unit;
    EXPECT_THAT(channels, ElementsAre("Temp°C", "T3", "T4", "T5"));

    settings.commands[5].endMode = ADEndMode::FixedLength;
    settings.commands[5].fixedLength = 7;
    EXPECT_EQ(Parsed(Written(settings)).commands[5].fixedLength, 7);

    const QString path = TestPath("meter.adv");
    ASSERT_TRUE(ADWriteSettingFile(path, settings));
    EXPECT_EQ(Written(ADReadSettingFile(path).value()), Written(settings));
    WriteTestFile(path, ReadTestFile(path).replace("MEAS", "MEAT"));
    EXPECT_FALSE(ADReadSettingFile(path));
}

TEST(UniversalTexts, DamagedSettingsKeepTheDefaults)
{
    for (qsizetype size = 0; size < 200; ++size)
        EXPECT_EQ(Parsed(StoredSettings.first(size)).testCommand, ADCmdInfo());
    const ADDeviceSettings settings =
        Parsed("2000000000\r\n77\r\n3,1\r\n5\r\n5,0,5,9,1,2,10,0,0\r\n5,0,5,-2000000000,2000000000,2,10,0,0\r\n");
    EXPECT_EQ(settings.commands.size(), 500u);
    EXPECT_EQ(ADCountChannels(settings), ADDeviceSettings::MaxChannels);
}

TEST(UniversalTexts, RowsAndLinesAreEdited)
{
    ADCmdInfo series{.type = ReadField};
    ASSERT_TRUE(ADParseRow({"", "T(5)", "(1)=", "-4", "7"}, series));
    EXPECT_EQ(series, (ADCmdInfo{.type = ReadField,
                                 .position = "(1)=",
                                 .length = -4,
                                 .firstNumber = 5,
                                 .lastNumber = 7,
                                 .namePrefix = "T"}));
    for (const ADRowTexts& wrong : {ADRowTexts{"", "T", "0", "5", "7"}, ADRowTexts{"", "1", "1001", "5", "7"},
                                    ADRowTexts{"", "1", "0", "0", "7"}, ADRowTexts{"", "1", "0", "5", "100001"}})
        EXPECT_FALSE(ADParseRow(wrong, series));
    EXPECT_EQ(ADFormatRow(series).name, "T(5)");
    ADCmdInfo value{.type = Evaluate};
    EXPECT_FALSE(ADParseRow({"", "1,2", "0", "5", "V"}, value));

    std::vector<ADCmdInfo> lines = ADDeviceSettings().commands;
    ASSERT_TRUE(ADApplyScriptRequest(lines, "1\n498\n3\n\n0\n5\n\n6\n12\n1"));
    EXPECT_EQ(
        lines[497],
        (ADCmdInfo{
            .type = Receive, .endMode = ADEndMode::FixedLength, .flags = ADLineFlag::CallLibrary, .fixedLength = 12}));
    for (const char* wrong : {"clear", "2", "1\n501\n2\nx", "1\n0\n2\nx", "1\n1\n7\nx", "1\n1\n2"})
        EXPECT_FALSE(ADApplyScriptRequest(lines, wrong)) << wrong;
    ADInsertLines(lines, *ADParseLineRange("1,2"));
    EXPECT_EQ(lines[499].type, Receive);
    ADDeleteLines(lines, *ADParseLineRange("499,1"));
    EXPECT_EQ(lines[498].type, Receive);
    ADDeleteLines(lines, *ADParseLineRange("499,3"));
    EXPECT_EQ(std::ranges::count(lines, NoOperation, &ADCmdInfo::type), 500);
    EXPECT_FALSE(ADParseLineRange("0,1") || ADParseLineRange("1"));
}
