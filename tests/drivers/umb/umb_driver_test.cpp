#include "drivers/kit/opened_device.h"
#include "drivers/umb/umb_discovery.h"
#include "drivers/umb/umb_driver.h"
#include "drivers/umb/umb_frame.h"
#include "drivers/umb/weather_station.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/config_text.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/scan_texts.h"
#include "support/test_engine.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int ComNumber = 9;

class UMBSensor : public testing::Test {
protected:
    UMBSensor()
    {
        index = WireToCom(engine.devices.Add(DeviceType::UMB, 0), ComNumber, InterfaceType::RS422A);
        GetDevice(index).secAddress = 1;
        Settings().deviceClass = 7;
        line.Serve([this](const QByteArray& bytes) { return station.Answer(bytes); }, "");
    }
    ~UMBSensor() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Offer(const std::vector<std::pair<int, const char*>>& answers)
    {
        station.channels.clear();
        Settings().channels.clear();
        for (const auto& [number, answer] : answers) {
            station.channels.append({number, "Wind " + QByteArray::number(number), QByteArray::fromHex(answer)});
            Settings().channels.push_back({.number = number, .unit = "m/s", .isPicked = true});
        }
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

    DeviceStatus Prepare()
    {
        const DeviceStatus status = SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        return status == DEV_STATUS_CONTINUE ? SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index) : status;
    }

    UMBDeviceSettings& Settings() { return UMBDriver::SettingsOf(GetDevice(index)); }

    TestEngine engine;
    WeatherStation station;
    PtyPeer line{ComNumber};
    int index = 0;
};

} // namespace

TEST_F(UMBSensor, DeliversEveryTypeOfValue)
{
    EXPECT_EQ(MakeUMBFrame(7, 1, UMBCommand::Status), QByteArray::fromHex("0110017016f002022010030414"
                                                                          "04"));
    Offer({{100, "00"
                 "10"
                 "c8"},
           {101, "00"
                 "11"
                 "c8"},
           {102, "00"
                 "12"
                 "ffff"},
           {103, "00"
                 "13"
                 "ffff"},
           {104, "00"
                 "14"
                 "00000080"},
           {105, "00"
                 "15"
                 "feffffff"},
           {106, "00"
                 "16"
                 "0000ac41"},
           {107, "00"
                 "17"
                 "0000000000803540"},
           {108, "51"},
           {109, "52"},
           {110, "28"},
           {111, "00"
                 "55"
                 "0102"},
           {112, "00"
                 "10"
                 "07"}});
    for (const bool version2 : {false, true}) {
        station.speaksVersion2 = version2;
        ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
        station.damages = 1;
        ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        EXPECT_EQ(ScanText(GetDevice(index)),
                  "100m/s:200 101m/s:-56 102m/s:65535 103m/s:-1 104m/s:2.14748e+09 105m/s:-2 106m/s:21.5 107m/s:21.5 "
                  "108m/s:(3) 109m/s:(2) 110m/s:(1) 111m/s:(1) 112m/s:7");
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    }
    EXPECT_THAT(station.refused, IsEmpty());
}

TEST_F(UMBSensor, IsAskedForTwentyChannelsAtATime)
{
    std::vector<std::pair<int, const char*>> answers{{400, "00"
                                                           "10"
                                                           "01"},
                                                     {402, "00"
                                                           "10"
                                                           "02"},
                                                     {405, "00"
                                                           "10"
                                                           "03"}};
    for (int number = 500; number < 544; ++number)
        answers.emplace_back(number, "00"
                                     "10"
                                     "05");
    Offer(answers);
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_THAT(station.requestSizes, ElementsAre(20, 20, 5, 1, 1));
    EXPECT_TRUE(ScanText(GetDevice(index)).startsWith("400m/s:1 402m/s:2 405m/s:3 500m/s:5 "));
}

TEST_F(UMBSensor, TakesNoValuesOfAnotherSensorOnItsLine)
{
    Offer({{100, "00"
                 "10"
                 "07"}});
    GetDevice(index).retries = 0;
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    station.answersAs = 2;
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
}

TEST_F(UMBSensor, TellsWhichChannelsItHas)
{
    Offer({{100, "28"}, {200, "28"}, {300, "28"}});
    station.unreadable = 200;
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    const auto found = [this] {
        const OpenedDevice opened(index);
        return DiscoverUMBChannels(index, 7);
    }();
    ASSERT_TRUE(found);
    ASSERT_EQ(found->channels.size(), 3u);
    EXPECT_EQ(found->channels[0].name, "Wind 100");
    EXPECT_EQ(found->channels[0].unit, "m/s");
    EXPECT_EQ(found->channels[1].name, "");
    EXPECT_EQ(found->channels[2].dataType, 0x16);

    station.channels.removeLast();
    EXPECT_EQ(Prepare(), DEV_STATUS_CONFIG_DIFFERS);
    GetDevice(index).timeout = ShortTimeout;
    Settings().deviceClass = 3;
    EXPECT_EQ(Prepare(), DEV_STATUS_ERROR);
}

TEST_F(UMBSensor, KeepsItsSettings)
{
    Offer({{100, "28"}, {200, "28"}});
    Settings().channels[0] = {100, "Wind, gusts", "m/s", 0x16, false};
    const QByteArray lines = FormatDeviceLocalConfig(index);
    EXPECT_TRUE(lines.endsWith("2,7,0,0,0,0,0\r\n100,22,0,0,0,0\nWind, gusts\nm/s\n\n\n200,0,1,0,0,0\n\nm/s\n\n\n"))
        << lines.constData();
    DeviceCommandBlock block(DEV_CMD_READ_LOCAL_CONFIG, index);
    block.bytes = lines.mid(lines.indexOf('\n') + 1);
    GetDevice(index).interfaceType = InterfaceType::COMPORT;
    ProcessDeviceCommand(nullptr, block);
    EXPECT_EQ(FormatDeviceLocalConfig(index), lines);
    EXPECT_EQ(GetDevice(index).interfaceType, InterfaceType::RS422A);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    EXPECT_THAT(GetDevice(index).channelNames, ElementsAre("200"));
}
