#include "engine/devices/connection/device_io.h"

#include "common/log/log.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/record_port.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/table/device_types.h"
#include "platform/library.h"
#include "support/test_clock.h"
#include "support/test_folder.h"
#include "wired_devices.h"

#include <QDir>

#include <gtest/gtest.h>

namespace {

enum class Wire {
    Serial,
    Tcp,
    Tls
};

/// A device with an instrument that answers each line "X" with "re:X", and is silent on "MUTE".
class DeviceIo : public testing::TestWithParam<std::tuple<Wire, bool>> {
protected:
    void SetUp() override
    {
        const auto [wire, forMeasurement] = GetParam();
        OpenOptions options = forMeasurement ? OpenForMeasurement : OpenForDialogue;
        options.flags.Assign(OpenFlag::Tls, wire == Wire::Tls);
        if (wire == Wire::Serial) {
            peer = std::make_unique<PtyPeer>(3);
            WireToCom(index, 3);
        } else {
            auto tcp =
                wire == Wire::Tls ? std::make_unique<TcpPeer>(MakeTestCertificate()) : std::make_unique<TcpPeer>();
            WireToTcp(index, *tcp);
            peer = std::move(tcp);
        }
        peer->Serve([](const QByteArray& line) { return line.startsWith("MUTE") ? QByteArray() : "re:" + line; });
        ASSERT_EQ(OpenDevice(index, options), OpenResult::Ok);
    }
    void TearDown() override { peer->StopServing(); }

    TestDevices devices;
    int index = devices.Add(DeviceType::ALLDRV);
    std::unique_ptr<Peer> peer;
};

INSTANTIATE_TEST_SUITE_P(Wires, DeviceIo,
                         testing::Combine(testing::Values(Wire::Serial, Wire::Tcp, Wire::Tls), testing::Bool()));

TEST_P(DeviceIo, ExchangesTextsAndBytes)
{
    EXPECT_TRUE(StringToDevice(index, "A\033ZB\r\n"));
    EXPECT_EQ(StringFromDevice(index, 80), "re:B\r\n");

    GetDevice(index).sendOptions = "1B02";
    WriteDeviceBytes(index, QByteArrayView("\0\xFF\n", 3), true);
    std::array<std::uint8_t, 8> reply = {};
    EXPECT_TRUE(ReadDeviceBytes(index, reply));
    EXPECT_EQ(QByteArrayView(reply).toByteArray().toHex(), "72653a1b0200ff0a");

    std::array<std::uint8_t, 5> collected = {};
    WriteDeviceBytes(index, "C\n");
    SetDeviceReceiveBuffer(index, collected);
    EXPECT_TRUE(Eventually([this] { return PollDeviceReceiveBuffer(index) == 5; }));
    EXPECT_EQ(QByteArrayView(collected).toByteArray(), "re:C\n");
    EXPECT_EQ(peer->Received(), QByteArray("A\r\nB\r\n\033\002\0\xFF\nC\n", 13));
}

TEST_P(DeviceIo, GivesUpOnASilentInstrument)
{
    EXPECT_EQ(SetDeviceTimeout(index, ShortTimeout), LongTimeout);
    std::array<std::uint8_t, 4> bytes = {};
    EXPECT_FALSE(ReadDeviceBytes(index, bytes));
    if (std::get<Wire>(GetParam()) == Wire::Tls)
        return; // Its line reads wait for 15 seconds at least.
    EXPECT_FALSE(StringToDevice(index, "MUTE\033ZNEVER\n"));
    EXPECT_FALSE(StringFromDevice(index, 80));
    WriteDeviceBytes(index, "LEFT\n");
    EXPECT_TRUE(Eventually([this] { return DrainDeviceInput(index); }));
    EXPECT_EQ(GetDeviceTimeout(index), ShortTimeout);
    EXPECT_EQ(peer->Received(), "MUTE\r\nLEFT\n");
}

TEST(DeviceTexts, PauseAtTheirMarkers)
{
    TestDevices devices;
    PtyPeer peer(3);
    const int index = WireToCom(devices.Add(DeviceType::ALLDRV), 3);
    ASSERT_EQ(OpenDevice(index), OpenResult::Ok);
    TestClock clock;
    const std::pair<const char*, double> cases[] = {{"X\033Y3Y", 0.3}, {"\033Y0", 1}, {"\033Y:", 1},
                                                    {"\033Y;", 0},     {"\033Y ", 0}, {"Z\033Y", 0}};
    for (const auto& [text, pause] : cases) {
        const double start = clock.MonotonicSeconds();
        EXPECT_TRUE(StringToDevice(index, text));
        EXPECT_NEAR(clock.MonotonicSeconds() - start, pause, 1e-6) << text;
    }
    EXPECT_EQ(peer.Read(3), "XYZ");
}

TEST(DeviceTexts, AreSplitAtTheGpibTriggerUnlessTheTypeUsesItItself)
{
    const QString library = STANDIN_DIR + "/libgpib.so";
    qputenv("ZELK_GPIB_LIBRARY", library.toUtf8());
    platform::Library standIn;
    const char* (*takeCalls)() = nullptr;
    ASSERT_TRUE(standIn.Load(library) && standIn.Resolve("StandInTakeCalls", takeCalls));
    const TestClock clock;
    TestDevices devices;
    for (const DeviceType type : {DeviceType::HR2300, DeviceType::TS1000}) {
        const int index = WireToCom(devices.Add(type), 5, InterfaceType::GPIB);
        ASSERT_EQ(OpenDevice(index), OpenResult::Ok);
        StringToDevice(index, "INIT\033T\r\nFETCH?\033Z");
        const bool split = type == DeviceType::HR2300;
        EXPECT_EQ(QByteArray(takeCalls()).contains("ibtrg"), split);
        EXPECT_EQ(StringFromDevice(index, 80), split ? "INITFETCH?\r\n" : "INIT\033T\r\n");
        CloseDevice(index);
    }
    ShutdownPorts();
}

TEST(DeviceTexts, GoThroughTheDriverOnUsbAndKeepSecretsOutOfTheTrace)
{
    SetLogFiles(TestFolder(), "test");
    SetTraceLevel(TraceLevelWriteThrough);
    TestDevices devices;
    ScriptedDevice& device = devices.AddScripted();
    device.Record().interfaceType = InterfaceType::USB;
    QByteArray sent;
    device.On(DEV_CMD_SEND_STRING, [&sent](const DriverCall& call) { return sent += call.block.bytes, NotHandled; });
    device.On(DEV_CMD_RECEIVE_STRING, [](const DriverCall& call) { return call.block.bytes = "E0\n", NotHandled; });

    StringToDevice(0, "admin,");
    StringToDevice(0, "hunter2", TextSecrecy::Secret);
    EXPECT_EQ(sent, "admin,hunter2");
    EXPECT_EQ(StringFromDevice(0, 80), "E0\n");
    const QByteArray trace = ReadTestFile(TestPath(QDir(TestFolder()).entryList({"testlog2???????.txt"}).value(0)));
    EXPECT_TRUE(trace.contains("StringToDevice: admin,"));
    EXPECT_FALSE(trace.contains("hunter2"));
}

TEST(DeviceTexts, NothingIsReadWithoutAConnection)
{
    TestDevices devices;
    const int index = devices.Add(DeviceType::ALLDRV);
    std::array<std::uint8_t, 4> bytes = {};
    EXPECT_FALSE(StringFromDevice(index, 80));
    EXPECT_TRUE(ReadDeviceBytes(index, bytes));
    for (const InterfaceType type : {InterfaceType::ETHERNET, InterfaceType::COMPORT, InterfaceType::GPIB}) {
        WireToCom(index, 4711, type);
        StringToDevice(index, "X");
        EXPECT_FALSE(StringFromDevice(index, 80));
        EXPECT_FALSE(ReadDeviceBytes(index, bytes));
        EXPECT_EQ(FlushDeviceInput(index), 0);
    }
}

TEST(RecordPorts, TalkToAModemThatIsNoDevice)
{
    PtyPeer modem(4);
    DeviceInterfaceData record;
    record.address = 4;
    ASSERT_EQ(OpenRecordPort(record, LongTimeout, {}), OpenResult::Ok);
    EXPECT_EQ(OpenRecordPort(record, LongTimeout, {}), OpenResult::Failed);
    WriteDeviceText(record, "AT\n");
    EXPECT_EQ(modem.ReadUntil(), "AT\n");
    modem.Write("OK\r\n");
    EXPECT_TRUE(Eventually([&record] { return HasDeviceInput(record) == 4; }));
    EXPECT_EQ(ReadDeviceLineText(record, 80), "OK\r\n");
    ClosePortObject(record);
}

} // namespace
