#include "drivers/wits/wits_records.h"

#include "drivers/kit/local_lines.h"

#include <gmock/gmock.h>

namespace {

const std::vector<WITSItemInfo> Items{
    {.code = 108, .type = 'F'}, {.code = 110, .type = 'L'}, {.code = 101, .type = 'A'}};

std::vector<DeviceScanValue> ValuesOf(const std::vector<std::uint8_t>& record)
{
    std::vector<DeviceScanValue> values;
    for (int channel = 0; channel < std::ssize(Items); ++channel)
        values.push_back(GetScanValue(record, channel));
    return values;
}

auto Is(ValueStatus status, float value)
{
    return testing::AllOf(testing::Field(&DeviceScanValue::status, status),
                          testing::Field(&DeviceScanValue::value, value));
}

} // namespace

TEST(WITSRecords, KeepTheValuesThatTheNextOneLacks)
{
    std::vector<std::uint8_t> latest(ScanRecordSize(3));
    for (int channel = 0; channel < 3; ++channel)
        SetScanValue(latest, channel, ValueStatus::NoData, 0);
    const auto no = Is(ValueStatus::NoData, 0);
    EXPECT_FALSE(WITSTakeRecord("0108123.4\r\n!!\r\n", Items, latest));
    EXPECT_TRUE(WITSTakeRecord("x\r\n&&\r\n0108123.4\r\n0110 55\r\n0101Well 7\r\n0199\r\n01\r\n!!\r\n", Items, latest));
    EXPECT_THAT(ValuesOf(latest), testing::ElementsAre(Is(ValueStatus::Valid, 123.4f), Is(ValueStatus::Valid, 55), no));
    // A text counts when it begins with a number; a number that is none is no 0.
    EXPECT_TRUE(WITSTakeRecord("&&\r\n010112abc\r\n0108---\r\n!!\r\n01107\r\n", Items, latest));
    EXPECT_THAT(ValuesOf(latest), testing::ElementsAre(no, Is(ValueStatus::Valid, 55), Is(ValueStatus::Valid, 12)));
}

TEST(WITSRecords, AreWrittenWithTheHeadersThatTheUserChose)
{
    const std::vector<WITSItemInfo> items{{.code = 101, .type = 'A'}, {.code = 105, .type = 'L'},
                                          {.code = 108, .type = 'F'}, {.code = 1210, .type = 'S'},
                                          {.code = 111, .type = 'L'}, {.code = 70000}};
    const QDateTime utc({2026, 3, 9}, {4, 5, 6}, Qt::UTC);
    EXPECT_EQ(WITSWriteRecords(items, {{3, 7.9f}, {2, 1.5f}, {4, -3.9f}, {5, 1}, {99, 1}}, 12, utc),
              "&&\r\n0101ZELK            \r\n0105260309\r\n01081.5\r\n0111-003\r\n!!\r\n&&\r\n121007\r\n!!\r\n");
    const std::vector<WITSItemInfo> headers{
        {.code = 302, .type = 'S'}, {.code = 303}, {.code = 304}, {.code = 306}, {.code = 307},
        {.code = 320, .type = 'F'}};
    EXPECT_EQ(WITSWriteRecords(headers, {{5, 2}}, 12, utc),
              "&&\r\n030200\r\n030303\r\n03040012\r\n030640506\r\n03079\r\n03202\r\n!!\r\n");
    EXPECT_EQ(WITSWriteRecords(items, {}, 12, utc), "");
}

TEST(WITSRecords, AreCutFromWhatArrives)
{
    WITSLineCollector lines;
    WITSReceiveText text;
    const auto receive = [&](const QByteArray& received) { text.Append(lines.Take(received)); };
    receive("&&\r\n01081\r\n!!\r\n&&\r\n01082\r\n!");
    EXPECT_EQ(text.TakeRecord(), "&&\r\n01081\r\n!!\r\n");
    EXPECT_FALSE(text.TakeRecord());
    receive("!\r\n");
    EXPECT_EQ(text.TakeRecord(), "&&\r\n01082\r\n!!\r\n");
    receive(QByteArray(1001, 'x'));
    receive("!!\r\n");
    EXPECT_EQ(text.TakeRecord(), "!!\r\n");
    for (int line = 0; line < 101; ++line)
        receive(QByteArray(98, 'x') + "\r\n");
    EXPECT_EQ(text.TakeAll(), "");
}

TEST(WITSItems, ComeFromALineEach)
{
    const auto items =
        WITSParseItemCatalogue("Code;Text\r\n0108;Depth;;DEPTBITMEASURED;F;8\r\n110;x\n\n108;Other;;B;L;1");
    ASSERT_EQ(items.size(), 3);
    EXPECT_EQ(items[0].ChannelName(), "01DEPTBITM");
    EXPECT_EQ(items[0].type, 'F');
    EXPECT_EQ(items[1].tag, "");
    EXPECT_EQ(WITSFindItem(items, 108)->description, "Other");
    EXPECT_FALSE(WITSFindItem(items, 109));
}

TEST(WITSSettings, AreStoredAsCodes)
{
    WITSDeviceInfo settings;
    settings.readItems = {{.code = 108}, {.code = 110}};
    settings.writeItems = {{.code = 1210}};
    LocalLinesWriter writer;
    settings.Write(writer);
    EXPECT_EQ(writer.Bytes(), "2,1,30,0,20000,0,0,0,0\r\n0108,0\r\n0110,0\r\n1210,0\r\n\r\n\r\n");
    WITSDeviceInfo copy;
    LocalLinesReader reader(writer.Bytes());
    copy.Read(reader);
    LocalLinesWriter again;
    copy.Write(again);
    EXPECT_EQ(again.Bytes(), writer.Bytes());
}
