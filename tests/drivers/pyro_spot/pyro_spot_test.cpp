#include "drivers/pyro_spot/pyro_spot_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/device_recording.h"
#include "support/modbus_server.h"
#include "support/outage.h"
#include "support/scan_texts.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

constexpr int ComNumber = 6;

/// A pyrometer on the network or, with the parameter, on a multi-drop line.
class PyroSpot : public testing::TestWithParam<bool> {
protected:
    PyroSpot()
    {
        if (GetParam())
            line.emplace(ComNumber);
        StartServer();
        if (line) {
            WireToCom(index, ComNumber, InterfaceType::RS422A);
        } else {
            WireToCom(index, server->Port(), InterfaceType::ETHERNET);
            device.netAddress = TcpPeer::Address;
        }
        device.secAddress = 1;
    }
    ~PyroSpot() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void StartServer()
    {
        if (line)
            server.emplace(line->Descriptor());
        else if (server)
            server->Start();
        else
            server.emplace();
        server->With([](modbus_mapping_t& objects) {
            const std::pair<int, int> registers[] = {{4, 12},     {5, 345},    {22, 4830},   {23, 16000},
                                                     {257, 8000}, {258, 950},  {264, 4370},  {265, 1},
                                                     {269, 0},    {270, 1200}, {271, 65535}, {311, 4371}};
            for (const auto& [number, value] : registers)
                objects.tab_input_registers[number] = static_cast<std::uint16_t>(value);
        });
    }

    void Prepare()
    {
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    TestEngine engine;
    std::optional<PtyPeer> line;
    std::optional<ModbusServer> server;
    const int index = engine.devices.Add(DeviceType::PyroSpot, 4);
    DeviceInterfaceData& device = GetDevice(index);
};

INSTANTIATE_TEST_SUITE_P(TcpAndRtu, PyroSpot, testing::Bool());

TEST_P(PyroSpot, RecordsItsTemperaturesAndRatios)
{
    EXPECT_TRUE(CheckDeviceCommunication(index));
    EXPECT_EQ(RecordDevice(engine, index), "28.725 726.85 226.85 0.95");
    EXPECT_EQ(device.serial, "120345");
    EXPECT_THAT(server->Holding(258, 2), ElementsAre(1000, 18));
}

TEST_P(PyroSpot, ATwoColourPyrometerHasNineChannelsAndASootFactor)
{
    PyroSpotSettings& settings = PyroSpotDriver::SettingsOf(device);
    settings.type = PyrometerType::TwoColour;
    settings.emissivity = 0.95f;
    settings.responseTime = 0;
    settings.sootFactor = 1.2f;
    device.channels = 9;
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "Device°C:28.725 MaxDev°C:726.85 Target°C:226.85 Em:0.95 Flame°C:-273.15 Soot:1.2 "
                                "OT:65.535 Chn1°C:-0.025 Chn2°C:0.0375");
    EXPECT_THAT(server->Holding(258, 2), ElementsAre(950, 0));
    EXPECT_THAT(server->Holding(270, 1), ElementsAre(1200));
}

TEST_P(PyroSpot, AnExceptionIsNoValueAndTheNextScanIsGoodAgain)
{
    Prepare();
    device.retries = 0;
    const auto resize = [this](int registers) {
        server->With([=](modbus_mapping_t& objects) { objects.nb_input_registers = registers; });
    };
    resize(100);
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    resize(ModbusServer::Objects);
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(1);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
}

TEST_P(PyroSpot, ComesBackWithItsSettingsAfterAnOutageThatCostsOthersNothing)
{
    device.timeout = 1;
    device.retries = 0;
    const Outage outage(engine, index, [this](bool isPresent) {
        if (isPresent) {
            StartServer();
            return;
        }
        server->Stop();
        // Another one takes its place.
        server->With([](modbus_mapping_t& objects) { std::fill_n(objects.tab_registers + 258, 2, 0); });
    });
    EXPECT_THAT(server->Holding(258, 2), ElementsAre(1000, 18));
    EXPECT_FLOAT_EQ(outage.lastValue, 28.725f);
    EXPECT_GE(outage.missedScans, 5);
    EXPECT_EQ(outage.scansLostByOthers, 0);
}

TEST_P(PyroSpot, GetsItsSettingsAgainAfterASuspension)
{
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    const auto hasSettings = [this] {
        engine.Run(1);
        return server->Holding(258, 2) == std::vector<std::uint16_t>{1000, 18};
    };
    EXPECT_TRUE(Eventually(hasSettings));
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
    engine.Run(3);
    server->SetHolding(258, {500, 0}); // with the maker's program
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    EXPECT_TRUE(Eventually(hasSettings));
    engine.Stop(*project);
}

TEST(PyroSpotSettings, TheirLineKeepsItsForm)
{
    PyroSpotSettings settings;
    const QByteArray line = "1,0.950000,6,1.200000,0,0,0,0,0\r\n\r\n";
    LocalLinesReader reader(line);
    settings.Read(reader);
    EXPECT_EQ(settings.ChannelCount(), 9);
    LocalLinesWriter writer;
    settings.Write(writer);
    EXPECT_EQ(writer.Bytes(), line);
}

} // namespace
