#include "drivers/m300/m300_driver.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/table/device_types.h"
#include "support/m300_instrument.h"
#include "support/outage.h"
#include "support/scripted_prompts.h"

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int Skip = 0;
constexpr int DcVolt = 1;
constexpr int AcVolt = 2;
constexpr int FourWire = 4;
constexpr int Rtd4 = 6;
constexpr int Thermocouple = 7;
constexpr int Frequency = 8;
constexpr int SmallMultiplexer = 2;

TEST(M300Functions, SendTheirCommands)
{
    const auto commandsOf = [](CardChannel channel) {
        channel.number = 101;
        return M300Family().MakeCommands(channel, "F");
    };
    EXPECT_THAT(commandsOf({.function = DcVolt, .range = 2, .time = 1}),
                ElementsAre(":SENSe:FUNCTion 'VOLTage:DC',(@101)", ":SENSe:VOLTage:DC:RANGe 2,(@101)",
                            ":SENSe:VOLTage:DC:NPLC 0.2,(@101)"));
    EXPECT_THAT(commandsOf({.function = FourWire, .offsetCompensation = true}),
                ElementsAre(":SENSe:FUNCTion 'FRESISTANCE',(@101)", ":SENSe:FRESISTANCE:RANGe:AUTO ON,(@101)",
                            ":SENSe:FRESISTANCE:NPLC 0.02,(@101)", ":SENSe:FRESISTANCE:OCOM ON,(@101)"));
    EXPECT_THAT(commandsOf({.function = Rtd4, .range = 3, .time = 2}),
                ElementsAre(":SENSe:FUNCTion 'TEMP',(@101)\r\n:SENSE:TEMP:TRAN:TYPE FRTD,(@101)",
                            "TEMP:TRAN:FRTD:TYPE 92,(@101)", ":TEMP:NPLC 1,(@101)", ":TEMP:TRAN:FRTD:OCOM OFF,(@101)",
                            "UNIT:TEMP F,(@101)"));
    // The setup of a new channel is no frequency that the instrument knows.
    EXPECT_THAT(
        commandsOf({.function = Frequency, .range = 1, .time = 3}),
        ElementsAre(":SENSe:FUNCTion 'FREQ',(@101)", "SENS:FREQ:VOLT:RANG 2,(@101)", "SENS:FREQ:RANGE:LOW 20,(@101)"));
    EXPECT_THAT(commandsOf({.isCurrentInput = true, .function = 2, .range = 1, .time = 1, .averaging = 5}),
                ElementsAre(":SENSe:FUNCTion 'CURRENT:AC',(@101)", ":SENSe:CURRENT:AC:RANGe 1,(@101)",
                            ":SENSe:CURRENT:AC:DET:BAND 30,(@101)", ":SENS:CURR:AC:AVER:COUN 5",
                            ":SENS:CURR:AC:AVER:STAT ON,(@101)"));
}

class M300 : public testing::Test {
protected:
    M300()
    {
        SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
        GetDevice(index).netAddress = TcpPeer::Address;
    }
    ~M300() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    M300SetupInfo& Settings() const { return M300Driver::SettingsOf(GetDevice(index)); }

    /// The first channels of the module in slot 2.
    void Equip(const std::vector<int>& functions)
    {
        Settings().cards[1] = M300Family().MakeCard(1, SmallMultiplexer);
        for (std::size_t channel = 0; channel < Settings().cards[1].channels.size(); ++channel)
            Settings().cards[1].channels[channel].function = channel < functions.size() ? functions[channel] : Skip;
        Recount();
    }

    void Recount() const
    {
        GetDevice(index).channels = static_cast<int>(Settings().ChannelNames().size());
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

    DeviceScanValue ValueOf(int channel) const { return GetScanValue(GetScanRecord(GetDevice(index), 0), channel); }

    TestEngine engine;
    ScriptedPrompts user;
    M300Instrument instrument;
    const int index = engine.devices.Add(DeviceType::M300);
};

TEST_F(M300, KeepsItsSettingsAndFitsThemToTheirModule)
{
    EXPECT_EQ(GetDevice(index).channels, 0);
    QByteArray section = FormatDeviceLocalConfig(index);
    EXPECT_TRUE(section.mid(section.indexOf('\n') + 1).startsWith("5,0,0.000000,0,7,0,0,0,0\r\n1,0,1,0,0,0,0,0\r\n"));
    Equip({DcVolt, AcVolt});
    Settings().cards[1].channels[0].dryCircuit = Settings().cards[1].channels[0].offsetCompensation = true;
    Settings().cards[1].portUse = -1;
    section = FormatDeviceLocalConfig(index);
    EXPECT_THAT(section.split('\n'), testing::AllOf(Contains("2,20,1,-1,0,0,0,0\r"), Contains("0.100000,0,0\r"),
                                                    Contains("201,1,1,0,3,3,0,0,0,0,0\r")));
    ReadDeviceLocalConfig(index, section.mid(section.indexOf('\n') + 1));
    EXPECT_EQ(Settings().cards[1].channels[1].time, 2) << "the last bandwidth";
    EXPECT_EQ(GetDevice(index).channels, 20);

    QByteArray longer = "1,0,0,0,0\r\n2,22,0,0\r\n";
    for (int channel = 101; channel <= 122; ++channel)
        longer += QByteArray::number(channel) + ",1,1,0,3,0,0\r\n";
    ReadDeviceLocalConfig(index, longer);
    EXPECT_FALSE(Settings().cards[0].channels[19].isCurrentInput);
    EXPECT_TRUE(Settings().cards[0].channels[20].isCurrentInput);
}

TEST_F(M300, DeliversReadingsAndATotalizer)
{
    Equip({DcVolt, Skip, Thermocouple, DcVolt});
    Settings().cards[1].counter.enabled = 1;
    Recount();
    instrument.values = {{201, 9.9e37}, {203, -1.25e-3}};
    instrument.counter = 12345;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    const std::vector<DeviceChannelInfo>& table = GetDevice(index).channelInfo;
    ASSERT_EQ(table.size(), 21);
    EXPECT_EQ(table[0].unit + table[1].unit + table[2].unit, "VDCSKIP°C");
    EXPECT_EQ(table[20].name, "225");
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    EXPECT_TRUE(instrument.TakeState().isLocked);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValueOf(0).status, ValueStatus::Error);
    EXPECT_EQ(ValueOf(0).value, 0);
    EXPECT_EQ(ValueOf(1).status, ValueStatus::NoData);
    EXPECT_EQ(ValueOf(2).value, -1.25e-3f);
    EXPECT_EQ(ValueOf(3).value, 204);
    EXPECT_EQ(ValueOf(20).value, 12345);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_FALSE(instrument.TakeState().isLocked);
    EXPECT_THAT(instrument.TakeState().refused, IsEmpty());
    EXPECT_TRUE(Eventually([this] { return instrument.server.OpenLinks() == 0; }));
}

TEST_F(M300, RefusesOtherModulesAndOutputs)
{
    Equip({DcVolt});
    instrument.modules[3] = 3132;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONFIG_DIFFERS);
    EXPECT_EQ(instrument.TakeState().resets, 0);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DIGITAL_OUTPUTS, index), DEV_STATUS_ERROR);
}

TEST_F(M300, IsSetUpAnewAfterAnOutageThatCostsOthersNothing)
{
    Equip({DcVolt, DcVolt});
    GetDevice(index).timeout = 1;
    GetDevice(index).retries = 0;
    const Outage outage(
        engine, index, [this](bool isPresent) { isPresent ? instrument.server.Return() : instrument.server.Vanish(); });
    EXPECT_EQ(outage.lastValue, 201);
    EXPECT_GE(outage.missedScans, 5);
    EXPECT_EQ(outage.scansLostByOthers, 0);
    EXPECT_THAT(instrument.TakeState().refused, IsEmpty());
}

TEST_F(M300, ExchangesTextsWithAScript)
{
    ASSERT_EQ(OpenDevice(index), OpenResult::Ok);
    DeviceCommandBlock send(DEV_CMD_SCRIPT_SEND_STRING, index);
    send.bytes = "*IDN?\r\n";
    ProcessDeviceCommand(nullptr, send);
    DeviceCommandBlock receive(DEV_CMD_SCRIPT_RECEIVE_STRING, index);
    receive.parameter = 200;
    ProcessDeviceCommand(nullptr, receive);
    EXPECT_EQ(send.status, DEV_STATUS_CONTINUE);
    EXPECT_TRUE(receive.bytes.startsWith("RIGOL"));
    ProcessDeviceCommand(nullptr, receive);
    EXPECT_EQ(receive.status, DEV_STATUS_CONFIG_PROBLEM);
    CloseDevice(index);
}

} // namespace
