#include "common/strings/hex_text.h"
#include "drivers/mqtt/mqtt_channel_lists.h"
#include "drivers/mqtt/mqtt_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "support/test_devices.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class MQTTSettings : public testing::Test {
protected:
    MQTTDeviceSettings& Settings() { return MQTTDriver::SettingsOf(device); }

    TestDevices devices;
    const int index = devices.Add(DeviceType::MQTT);
    DeviceInterfaceData& device = GetDevice(index);
};

TEST_F(MQTTSettings, TheLocalLinesHaveTheirExactFormAndComeBack)
{
    Settings().access = {"tcp://a", "me", "secret"};
    Settings().readChannels = {{.name = "T;\n", .topic = "a", .item = "t", .y1 = 10, .y2 = 0.5, .unit = "\u00b0C"}};
    Settings().writeChannels = {{.name = "P", .topic = "b", .item = "p", .type = MQTTValueType::String}};
    const QByteArray lines = "7463703A2F2F61\r\n1,1,1,0,30,0,0,0,0,0,0\r\n\r\n" + ScrambleToHex("me") + "\r\n" +
                             ScrambleToHex("secret") + "\r\n\r\n\r\n\r\n\r\n\r\n" +
                             "0,0,0,0,0.000000,10.000000,0.000000,0.500000,2,3600,0,0,0,0\n"
                             "543B0A\r\n61\r\n74\r\nB043\r\n\n\n\n"
                             "1,0,0,0,0\n50\r\n62\r\n70\r\n\n\n\n\n";
    EXPECT_EQ(FormatDeviceLocalConfig(index), "#LOCAL:\r\n" + lines);

    MQTTDeviceSettings written = Settings();
    ReadDeviceLocalConfig(index, lines);
    EXPECT_EQ(Settings().access, written.access);
    EXPECT_EQ(Settings().readChannels, written.readChannels);
    EXPECT_EQ(Settings().writeChannels, written.writeChannels);

    Settings().access = written.access = {.caFile = "/etc/plant.pem", .verifyCertificate = false};
    Settings().readChannels[0].y2 = written.readChannels[0].y2 = 2e-7;
    ReadDeviceLocalConfig(index, FormatDeviceLocalConfig(index).mid(9));
    EXPECT_EQ(Settings().access, written.access);
    EXPECT_EQ(Settings().readChannels, written.readChannels);

    ReadDeviceLocalConfig(index, "61\r\n1,2000000000,2000000000\r\n");
    EXPECT_TRUE(Settings().readChannels.empty() && Settings().writeChannels.empty());
    EXPECT_TRUE(Settings().access.verifyCertificate);
}

TEST_F(MQTTSettings, ArraysGiveANameForEachElement)
{
    Settings().readChannels = {{.name = "Temperature1", .topic = "a/x"},
                               {.name = "V", .topic = "a/X", .arraySize1 = 2, .arraySize2 = 2},
                               {.name = "W", .topic = "a/x", .arraySize1 = 1, .arraySize2 = 2},
                               {.name = "X", .topic = "b", .arraySize1 = INT_MAX}};
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
    EXPECT_THAT(device.channelNames, ElementsAre("Temperature1", "V_0_0", "V_0_1", "V_1_0", "V_1_1", "W_0", "W_1"));
    EXPECT_THAT(Settings().Topics(), ElementsAre("a/x", "a/X", "b"));
    EXPECT_EQ(device.channels, 7);
    EXPECT_EQ(device.channelInfo[0].name, "Temperatur");
}

TEST_F(MQTTSettings, OutputsAreOfferedTwiceAndOnlyAcknowledged)
{
    Settings().writeChannels = {{.name = "P"}, {.name = "Q"}};
    InitDeviceIoLists();
    const auto output = [] { return *AnalogOutputList().Find(FindAnalogOutput("MQTT - 1: Q")); };
    ASSERT_EQ(FindDigitalOutput("MQTT - 1: 2"), 1);
    device.inUse = true;
    DeviceCommandBlock block(DEV_CMD_SET_DIGITAL_OUTPUTS, index);
    block.outputs = {.count = 2, .states = {0b11}, .setMask = {0b10}};
    ProcessDeviceCommand(nullptr, block);
    EXPECT_EQ(block.status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(output().value, 1);
    EXPECT_FALSE(output().pending);
    EXPECT_EQ(AnalogOutputList().Find(0)->value, NoOutputValue);

    device.lastStatus = DEV_STATUS_ERROR;
    ProcessDeviceCommand(nullptr, block);
    EXPECT_EQ(block.status, DEV_STATUS_ERROR);
    EXPECT_TRUE(output().pending);
}

TEST(MQTTChannelLists, AFileIsReadUpToItsFirstShortLine)
{
    const MQTTChannels channels = ParseChannelListFile(
        "A;a;t;1.5x;;3;4;\r\nT1;plant/line1;t;0;10;0;100;degC;60\nC;c;t;0;0;0;0;V\r\n\r\nD;d;t;0;0;0;0;V");
    EXPECT_EQ(FormatChannelListFile(channels),
              "A;a;t;1.5;0;3;4;;3600\r\nT1;plant/line1;t;0;10;0;100;degC;60\r\nC;c;t;0;0;0;0;V;60\r\n");
}

TEST(MQTTChannelLists, NamesMustBeUniqueAndLeaveRoomForAnIndex)
{
    EXPECT_EQ(FindChannelNameFault({{"T1"}, {"t1"}}, {{"T1"}}), "");
    EXPECT_EQ(FindChannelNameFault({{"T1"}, {"T1"}}, {}), "Line 2: Duplicated read channel name <T1>");
    EXPECT_EQ(FindChannelNameFault({}, {{"P"}, {"P"}}), "Line 2: Duplicated write channel name <P>");
    EXPECT_EQ(FindChannelNameFault({{"12345678", 1, 10}}, {}), "");
    EXPECT_TRUE(FindChannelNameFault({{"12345678", 1, 11}}, {}).contains("long"));
}

} // namespace
