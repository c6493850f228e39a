#include "drivers/s7/s7_values.h"

#include <gtest/gtest.h>

namespace {

S7DeviceInfo ReadBack(const QByteArray& lines)
{
    S7DeviceInfo settings;
    LocalLinesReader reader(lines);
    settings.Read(reader);
    return settings;
}

TEST(S7Settings, HaveTheStoredForm)
{
    S7DeviceInfo settings;
    settings.cpuType = S7CpuType::S7_1500;
    settings.ownAddress = "10.0.0.5";
    settings.readChannels = {{.area = S7Area::DataBlock,
                              .dataBlock = 7,
                              .address = 12,
                              .type = S7DataType::Real,
                              .unit = "\u00b0C",
                              .y1 = 100,
                              .y2 = 0.5f,
                              .decimals = 1,
                              .trigger = true,
                              .tag = "Temp"}};
    settings.writeChannels = {{.area = S7Area::Flags,
                               .address = 3,
                               .type = S7DataType::Bit,
                               .bitOrLength = 5,
                               .isDigitalOutput = true,
                               .tag = "Valve"}};
    LocalLinesWriter writer;
    settings.Write(writer);
    EXPECT_EQ(writer.Bytes(), "1,1,3,2,0,2,0,1,0,0\r\n\r\n10.0.0.5\r\n\r\n\r\n"
                              "3,12,7,0,0,100,0,0.5,1,7,1,0,0,0\r\n\xB0"
                              "C\r\nTemp\r\n\r\n\r\n"
                              "2,3,0,5,1,0,0,0,0,1,0,0\r\nValve\r\n\r\n\r\n");
    const S7DeviceInfo read = ReadBack(writer.Bytes());
    EXPECT_EQ(read.cpuType, settings.cpuType);
    EXPECT_EQ(read.ownAddress, settings.ownAddress);
    EXPECT_EQ(read.readChannels, settings.readChannels);
    EXPECT_EQ(read.writeChannels, settings.writeChannels);

    // The first version had neither script nor adapter, and its channels no trigger.
    const S7DeviceInfo old = ReadBack("1,0,1,3,0,2,0\r\n2,4,3,0,0,0,0,0,2,1\r\nV\r\nLevel\r\n\r\n\r\n");
    EXPECT_EQ(
        old.readChannels,
        (S7Channels{{.area = S7Area::Flags, .address = 4, .type = S7DataType::Int, .unit = "V", .tag = "Level"}}));
}

TEST(S7Settings, TakeChannelsFromAListOfSymbols)
{
    const S7Channels channels = ParseS7Sequence("1\tE 0.3\tStart button\r\n"
                                                "2\tMW 10\tSpeed\tmore\n"
                                                "3\tT 1\tTimer\n4\tMX 1\tno size\n5\tMW\tno address\n6\tMW 1\n"
                                                "7\tDD 8\tCount");
    EXPECT_EQ(channels,
              (S7Channels{{.type = S7DataType::Bit, .bitOrLength = 3, .tag = "Start button"},
                          {.area = S7Area::Flags, .address = 10, .tag = "Speed"},
                          {.area = S7Area::DataBlock, .address = 8, .type = S7DataType::DWord, .tag = "Count"}}));
}

TEST(S7Values, AreEncodedForThePlc)
{
    struct Case {
        S7ChannelInfo channel;
        float value;
        QByteArray hex; ///< Empty: refused.
        int address = 10;
    };
    const auto scaled = [](S7DataType type) {
        return S7ChannelInfo{.address = 10, .type = type, .y1 = 100, .y2 = 27648};
    };
    const S7ChannelInfo tenths{.address = 10, .type = S7DataType::Int, .x1 = -50, .y1 = 150, .y2 = 2000};
    S7ChannelInfo digital = scaled(S7DataType::Word);
    digital.isDigitalOutput = true;
    const auto plain = [](S7DataType type, int bitOrLength = 0) {
        return S7ChannelInfo{.address = 10, .type = type, .bitOrLength = bitOrLength};
    };
    const Case cases[] = {
        {scaled(S7DataType::Word), 50, "3600"}, // 13824
        {tenths, 20.3f, "02bf"},                // 703
        {tenths, 20.39f, "02bf"},
        {digital, 1, "0001"},
        {plain(S7DataType::Int), -1.9f, "ffff"},
        {plain(S7DataType::Word), -1, "ffff"},
        {plain(S7DataType::Int), 70000, ""},
        {plain(S7DataType::Byte), 256, ""},
        {plain(S7DataType::DWord), 4e9f, "ee6b2800"},
        {plain(S7DataType::Real), 1.5f, "3fc00000"},
        {scaled(S7DataType::Real), 50, "46580000"}, // 13824
        {plain(S7DataType::Real), NAN, ""},
        {plain(S7DataType::Bit, 7), 2.5f, "01"},
        {plain(S7DataType::Bit, 8), 1, ""},
        {plain(S7DataType::String, 4), 12.5f, "0431322e35", 11},
        {plain(S7DataType::String, 3), 12.5f, ""},
        {plain(S7DataType::String, 7), 12345.67f, "0731323334352e37", 11}, // all digits have no room
    };
    for (const Case& each : cases) {
        const std::optional<s7::WriteItem> item = EncodeS7Output(each.channel, each.value);
        EXPECT_EQ(item ? item->bytes.toHex() : "", each.hex) << static_cast<int>(each.channel.type);
        if (item)
            EXPECT_EQ(item->place.address, each.address);
    }
}

} // namespace
