#include "drivers/topass/topass_driver.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/device_recording.h"
#include "support/logged_messages.h"
#include "support/scan_texts.h"
#include "support/test_engine.h"
#include "support/topass_unit.h"

#include <gmock/gmock.h>

namespace {

class ToPassUnits : public testing::Test {
protected:
    ~ToPassUnits() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    /// Takes the channels over, as the dialog does.
    void Connect()
    {
        peer.Serve([this](const QByteArray& request) { return unit.Answer(request); });
        ToPassDeviceList& settings = ToPassDriver::SettingsOf(GetDevice(index));
        settings.devices = ToPassReadDeviceList(index).value();
        GetDevice(index).channels = settings.ChannelCount();
        for (const DeviceCommand command :
             {DEV_CMD_GET_CHANNEL_NAMES, DEV_CMD_GET_DEVICE_INFO, DEV_CMD_PREPARE_MEASUREMENT})
            ASSERT_EQ(SendDeviceCommand(command, index), DEV_STATUS_CONTINUE);
    }

    QString Poll() { return PollDevice(index) == DEV_STATUS_DONE ? ScanText(GetDevice(index)) : "no scan"; }

    TestEngine engine;
    TcpPeer peer;
    ToPassUnit unit{{{"Oven", {{"1", "%B0C", "21.5"}, {"2", "%B0C", "22.5"}}}}};
    const int index = WireToTcp(engine.devices.Add(DeviceType::TOPASS), peer);
};

} // namespace

TEST_F(ToPassUnits, GiveEachChannelItsOwnValue)
{
    // The two long names are cut to the same label.
    unit.subDevices.push_back({"Temperature A", {{"1", "K", "300"}}});
    unit.subDevices.push_back({"Temperature B", {{"1", "K", "400"}}});
    unit.lineEnd = "\r\n";
    Connect();
    EXPECT_EQ(Poll(), "Oven1°C:21.5 Oven2°C:22.5 Temperatu1K:300 Temperatu4K:400");

    unit.subDevices.erase(unit.subDevices.begin() + 1);
    unit.subDevices[0].channels[0].value = "-.-";
    unit.subDevices[0].channels.push_back({"3", "V", "5"});
    EXPECT_EQ(Poll(), "Oven1°C:(4) Oven2°C:22.5 Temperatu1K:(4) Temperatu4K:400");
}

TEST_F(ToPassUnits, HaveNoValuesUnderAnOldUnitUntilTheNextStart)
{
    Connect();
    unit.subDevices[0].channels[0] = {"1", "%B0F", "70.7"};
    EXPECT_EQ(Poll(), "Oven1°C:(4) Oven2°C:22.5");
    EXPECT_EQ(Poll(), "Oven1°C:(4) Oven2°C:22.5");
    EXPECT_EQ(LoggedMessageKinds(), std::vector{MessageKind::DeviceConfigurationReadError});
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_EQ(RecordDevice(engine, index), "70.7 22.5");
    EXPECT_EQ(GetDevice(index).channelInfo.at(0).unit, "°F");
}

TEST_F(ToPassUnits, RecordTheValuesOfSubDevicesWithOneName)
{
    unit.subDevices.push_back(unit.subDevices[0]);
    unit.subDevices[1].channels[0].value = "30";
    Connect();
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_EQ(RecordDevice(engine, index), "21.5 22.5 30 22.5");
}

TEST_F(ToPassUnits, MaySendALongReportInPieces)
{
    unit.subDevices[0].channels.clear();
    for (int channel = 1; channel <= 1000; ++channel)
        unit.subDevices[0].channels.push_back({QByteArray::number(channel), "kilowatt-hours", "12345.678"});
    Connect();
    peer.Serve([this](const QByteArray& request) {
        const QByteArray report = unit.Answer(request);
        const auto pause = [] { std::this_thread::sleep_for(std::chrono::milliseconds(20)); };
        const qsizetype half = report.size() / 2;
        peer.Write(report.first(half));
        pause();
        // The last two digits of the checksum come by themselves.
        peer.Write(report.sliced(half).chopped(2));
        pause();
        return report.last(2);
    });
    EXPECT_TRUE(Poll().endsWith("Oven1000kilowatt-h:12345.7"));
}

TEST_F(ToPassUnits, AreAskedAgainAfterACorruptReport)
{
    Connect();
    GetDevice(index).retries = 2;
    unit.checksumError = 0x10;
    const auto requests = [this] { return peer.Received().count('O'); };
    const qsizetype before = requests();
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    EXPECT_EQ(GetDevice(index).errorDetail, PollError::InvalidReply);
    EXPECT_EQ(requests() - before, 3);

    unit.checksumError = 0;
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(1);
        return Poll() == "Oven1°C:21.5 Oven2°C:22.5";
    }));
}

TEST_F(ToPassUnits, ReturnAfterTheirConnectionWasLost)
{
    Connect();
    GetDevice(index).timeout = ShortTimeout;
    peer.Vanish();
    EXPECT_EQ(Poll(), "no scan");
    peer.Return();
    peer.Serve([this](const QByteArray& request) { return unit.Answer(request); });
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(5);
        return Poll() == "Oven1°C:21.5 Oven2°C:22.5";
    }));
}

TEST_F(ToPassUnits, AnswerATest)
{
    peer.Serve([this](const QByteArray& request) { return unit.Answer(request); });
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    peer.Serve([](const QByteArray&) { return ""; });
    GetDevice(index).timeout = ShortTimeout;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_ERROR);
    EXPECT_FALSE(ToPassReadDeviceList(index));
}

TEST_F(ToPassUnits, StoreTheirChannelsAsLines)
{
    ToPassDriver::SettingsOf(GetDevice(index)).devices = {{"Oven", {{"1", "°C"}, {"2", ""}}}, {"Bath", {}}};
    const QByteArray stored = FormatDeviceLocalConfig(index);
    EXPECT_EQ(stored, "#LOCAL:\r\n2,0,0,0,0,0\nOven\n2,0\n1\n\xB0"
                      "C\n0,0\n2\n\n0,0\nBath\n0,0\n");
    DeviceCommandBlock block(DEV_CMD_READ_LOCAL_CONFIG, index);
    block.bytes = stored.mid(stored.indexOf('\n') + 1);
    ToPassDriver::SettingsOf(GetDevice(index)) = {};
    ProcessDeviceCommand(nullptr, block);
    EXPECT_EQ(FormatDeviceLocalConfig(index), stored);
}

TEST(ToPassReport, DecodesUnits)
{
    const std::pair<QByteArray, QString> cases[] = {{"50%25", "50%"}, {"5%2541", "5A"}, {"%", "%"},
                                                    {"%4", "%4"},     {"%00C", "%00C"}, {"%xy", "%xy"}};
    for (const auto& [sent, shown] : cases) {
        const ToPassUnit unit{{{"A", {{"1", sent, "1"}}}}};
        EXPECT_EQ(ToPassParseReply(unit.Report()).value().at(0).channels.at(0).unit, shown) << sent.constData();
    }
    EXPECT_FALSE(ToPassParseReply("TPX\n1,1\n"));
    EXPECT_TRUE(ToPassParseReply("TPS\n1,2000000000\n")->empty());
}

TEST(ToPassReport, LabelsChannelsWithinTenLetters)
{
    EXPECT_EQ(ToPassMakeChannelLabel("Furnace", "1", 12), "Furnace 1");
    EXPECT_EQ(ToPassMakeChannelLabel("Furnace", "12", 12), "Furnace12");
    EXPECT_EQ(ToPassMakeChannelLabel("TwelveLetter", "1", 10), "TwelveLe 1");
    EXPECT_EQ(ToPassMakeChannelLabel("Furnace", "Inlet", 2), "FurnaInlet");
}
