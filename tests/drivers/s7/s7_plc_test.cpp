// The driver and its client against a PLC that they share no code with.

#include "common/time/clock.h"
#include "drivers/s7/s7_driver.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/queues/command_queue.h"
#include "support/data_file_decoder.h"
#include "support/s7_server.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <QElapsedTimer>

#include <gmock/gmock.h>
#include <random>

using namespace std::chrono_literals;

namespace {

S7ChannelInfo InBlock(S7DataType type, int address, int bitOrLength = 0)
{
    return {.area = S7Area::DataBlock, .address = address, .type = type, .bitOrLength = bitOrLength};
}

class S7 : public testing::Test {
protected:
    S7()
    {
        device.interfaceType = InterfaceType::ETHERNET;
        device.netAddress = "127.0.0.1";
        device.timeout = 30;
    }

    void Use(S7Channels channels)
    {
        settings.readChannels = std::move(channels);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

    /// The clock stands while the PLC is being asked.
    bool RunUntil(const std::function<bool()>& condition)
    {
        return Eventually([&] {
            if (!device.pollStart)
                engine.clock.Advance(0.25);
            engine.Pass();
            return condition();
        });
    }

    std::vector<DecodedValue> LastRecorded(int channels) const
    {
        const DecodedFile file = DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath("Plant.dat")));
        EXPECT_EQ(file.fault, "");
        std::vector<DecodedValue> values;
        for (const std::optional<DecodedValue>& value : file.blocks.back().values)
            values.push_back(value.value());
        return values;
    }

    S7PlcServer plc;
    TestEngine engine;
    ScriptedPrompts user;
    const int index = engine.devices.Add(DeviceType::S7);
    DeviceInterfaceData& device = GetDevice(index);
    S7DeviceInfo& settings = S7Driver::SettingsOf(device);
};

TEST_F(S7, RecordsEveryTypeOfEveryArea)
{
    struct Case {
        S7ChannelInfo channel;
        DecodedValue value;
    };
    using enum S7DataType;
    constexpr DecodedValue Failed{1, 0};
    S7ChannelInfo switched = InBlock(Bit, 0, 3);
    switched.y1 = 1;
    switched.y2 = 100;
    S7ChannelInfo elsewhere = InBlock(Word, 0);
    elsewhere.dataBlock = 2;
    const Case cases[] = {
        {InBlock(Bit, 0, 3), {0, 1}},
        {InBlock(Bit, 0, 4), {0, 0}},
        {switched, {0, 100}},
        {InBlock(SignedByte, 1), {0, -2}},
        {InBlock(Byte, 1), {0, 254}},
        {InBlock(Int, 2), {0, -32767}},
        {InBlock(Word, 2), {0, 32769}},
        {InBlock(Long, 4), {0, -2}},
        {InBlock(DWord, 4), {0, 4294967296.0f}},
        {InBlock(LongS24, 4), {0, 16777214}},
        {InBlock(Real, 8), {0, 1.5f}},
        {InBlock(Real, 12), Failed}, // not a number
        {InBlock(String, 16, 10), {0, 12.5f}},
        {elsewhere, Failed},
        {InBlock(Word, 1999), Failed}, // half behind the end
        {{.area = S7Area::Inputs, .address = 5}, {0, 1}},
        {{.area = S7Area::Outputs, .address = 5}, {0, 2}},
        {{.area = S7Area::Flags, .address = 5}, {0, 3}},
        {InBlock(Byte, 9), {0, 192}},
    };
    plc.Set('D', 0, "08fe8001fffffffe3fc000007fc000000a0431322e352020202020");
    plc.Set('I', 5, "0001");
    plc.Set('O', 5, "0002");
    plc.Set('M', 5, "0003");
    S7Channels channels;
    std::vector<DecodedValue> expected;
    for (const Case& each : cases) {
        channels.push_back(each.channel);
        expected.push_back(each.value);
    }
    Use(channels);
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    EXPECT_TRUE(device.serial.startsWith("S C-")) << device.serial.toStdString();
    ASSERT_TRUE(RunUntil([&] { return project->run.scanCount >= 2; }));
    EXPECT_EQ(settings.ItemText(12), "12.5");
    engine.Stop(*project);
    EXPECT_THAT(LastRecorded(static_cast<int>(expected.size())), testing::ElementsAreArray(expected));
    plc.RequestCount();
    EXPECT_EQ(plc.ClockCount(), 1);
}

TEST_F(S7, ReadsManyChannelsWithFewRequests)
{
    constexpr int Count = 300;
    S7Channels channels;
    QByteArray content;
    for (int number = 0; number < Count; ++number) {
        channels.push_back(InBlock(S7DataType::Word, 2 * number));
        content += QByteArray::number(number + 0x1000, 16);
    }
    plc.Set('D', 0, content);
    // A string that is longer than a message.
    plc.Set('D', 1000, "fefe31" + QByteArray("20").repeated(252) + "39");
    Use(channels);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    plc.RequestCount();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    const int requests = plc.RequestCount();
    EXPECT_TRUE(requests > 0 && requests <= 16) << requests;
    for (int number = 0; number < Count; ++number)
        ASSERT_EQ(GetScanValue(GetScanRecord(device, 0), number).value, number + 0x1000);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);

    Use({InBlock(S7DataType::String, 1000, 254), InBlock(S7DataType::String, 1000, 254)});
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(settings.ItemText(1), '1' + QString(252, ' ') + '9');
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST_F(S7, WritesOutputsAndNothingBesideThem)
{
    const auto flag = [](int bit, bool isDigital) {
        return S7ChannelInfo{.area = S7Area::Flags,
                             .address = 10,
                             .type = S7DataType::Bit,
                             .bitOrLength = bit,
                             .isDigitalOutput = isDigital};
    };
    S7ChannelInfo sameAddress = flag(1, false);
    sameAddress.area = S7Area::DataBlock;
    S7ChannelInfo missing = InBlock(S7DataType::Word, 0);
    missing.dataBlock = 2;
    settings.writeChannels = {flag(0, false),
                              sameAddress,
                              InBlock(S7DataType::Real, 20),
                              flag(7, true),
                              {.area = S7Area::Flags, .address = 12, .isDigitalOutput = true},
                              missing};
    Use({InBlock(S7DataType::Word, 0)});
    plc.Set('M', 10, "42ff0007");
    plc.Set('D', 10, "80");
    InitDeviceIoLists();
    const QString prefix = device.name + ": ";
    const auto write = [&](const QString& name, float value) {
        EXPECT_TRUE(WriteAnalogOutputByName(prefix + name, value)) << name.toStdString();
    };

    // Without a measurement the device is opened for it.
    write("AO1", 1);
    EXPECT_TRUE(RunUntil([&] { return plc.Get('M', 10, 4) == "43ff0007"; }));
    EXPECT_TRUE(RunUntil([&] { return device.openState == OpenState::Closed; }));

    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    ASSERT_TRUE(RunUntil([&] { return project->run.scanCount >= 1; }));
    write("AO2", 1);
    write("AO3", -2.5f);
    EXPECT_TRUE(RunUntil([&] { return plc.Get('D', 20, 4) == "c0200000"; }));
    EXPECT_EQ(plc.Get('D', 10, 1), "82");
    SetDigitalOutputByName(prefix + "DO4", true);
    SetDigitalOutputs();
    EXPECT_TRUE(RunUntil([&] { return plc.Get('M', 10, 4) == "c3ff0007"; }));

    write("AO6", 1);
    EXPECT_TRUE(RunUntil([&] { return device.outputFailed.load(); }));
    ASSERT_TRUE(RunUntil([&, scans = project->run.scanCount + 2] { return project->run.scanCount >= scans; }));
    EXPECT_FALSE(device.reported) << "the PLC still answers";
    engine.Stop(*project);
}

TEST_F(S7, APlcThatRestartsLeavesAMarkedGapAndNoOtherDeviceLosesAScan)
{
    Use({InBlock(S7DataType::Word, 0)});
    settings.readChannels[0].trigger = true;
    settings.triggerScript = "trigger.vbs";
    plc.Set('D', 0, "0007");
    ScriptedDevice& meter = engine.devices.AddScripted();
    const auto project = engine.MakeProject(index);
    AddDeviceChannels(*project, meter.Index());
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    const auto& scan = project->channels[0].run.current;
    ASSERT_TRUE(RunUntil([&] { return scan.value == 7; }));
    plc.Set('D', 0, "0008");
    ASSERT_TRUE(RunUntil([&] { return scan.value == 8; }));
    const auto commands = TheCommandQueue().Commands();
    const auto script = std::ranges::find(commands, MF_CMD_START_SCRIPT, &MainFrameCommandInfo::code);
    ASSERT_NE(script, commands.end());
    EXPECT_EQ(script->text1 + script->text2, "trigger.vbs1\n");

    plc.Stop();
    ASSERT_TRUE(RunUntil([&] { return !scan.IsValid(); }));
    plc.Start();
    plc.Set('D', 0, "0009");
    ASSERT_TRUE(RunUntil([&] { return scan.IsValid() && scan.value == 9; }));

    // One that is suspended meanwhile is left alone until it is resumed.
    plc.Stop();
    ASSERT_TRUE(RunUntil([&] { return !scan.IsValid(); }));
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
    plc.Start();
    ASSERT_TRUE(RunUntil([&, scans = project->run.scanCount + 30] { return project->run.scanCount >= scans; }));
    EXPECT_EQ(plc.RequestCount(), 0);
    plc.Set('D', 0, "000a");
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    ASSERT_TRUE(RunUntil([&] { return scan.IsValid() && scan.value == 10; }));
    engine.Stop(*project);
    for (const DecodedBlock& block :
         DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath("Plant.dat"))).blocks)
        EXPECT_EQ(*block.values[1], (DecodedValue{0, 0}));
}

TEST_F(S7, ConnectsForEachScanIfItIsToldTo)
{
    Use({InBlock(S7DataType::Word, 0)});
    plc.Set('D', 0, "0007");
    device.autoRun.openOnDemand = 1;
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    const auto& scan = project->channels[0].run.current;
    ASSERT_TRUE(RunUntil([&] { return scan.IsValid() && scan.value == 7; }));
    plc.Stop();
    ASSERT_TRUE(RunUntil([&] { return !scan.IsValid(); }));
    plc.Start();
    plc.Set('D', 0, "0008");
    ASSERT_TRUE(RunUntil([&] { return scan.IsValid() && scan.value == 8; }));
    engine.Stop(*project);
}

TEST_F(S7, TellsWhyADeviceCannotBeReached)
{
    EXPECT_TRUE(CheckDeviceCommunication(index)) << LastDeviceError().toStdString();
    settings.protocol = S7Protocol::NetLink;
    EXPECT_FALSE(CheckDeviceCommunication(index));
    EXPECT_TRUE(LastDeviceError().contains("NetLink")) << LastDeviceError().toStdString();
    settings.protocol = S7Protocol::TcpIp;
    settings.cpuType = S7CpuType::S7_1500;
    settings.ownAddress = "127.0.0.9";
    EXPECT_TRUE(CheckDeviceCommunication(index)) << LastDeviceError().toStdString();
    settings.ownAddress = "192.0.2.1";
    EXPECT_FALSE(CheckDeviceCommunication(index));
    EXPECT_TRUE(LastDeviceError().contains("192.0.2.1"));
    settings.ownAddress.clear();
    plc.Stop();
    EXPECT_FALSE(CheckDeviceCommunication(index));
    device.netAddress = "127.0.0.300";
    EXPECT_FALSE(CheckDeviceCommunication(index));
    EXPECT_EQ(LastDeviceError(), "Unknown address 127.0.0.300");
}

/// Agrees to everything and answers each read with two bytes, but damages some replies.
class DamagedPlc : public TcpPeer {
public:
    DamagedPlc()
    {
        Serve([this](const QByteArray& request) { return Reply(request); }, "");
    }
    ~DamagedPlc() override { StopServing(); }

    bool isSound = true;
    std::atomic<bool> dropsConnection = false;

private:
    QByteArray Reply(const QByteArray& request)
    {
        if (dropsConnection.exchange(false)) {
            Disconnect();
            std::this_thread::sleep_for(50ms); // it takes its time with the next
            return {};
        }
        if (request.size() < 20)
            return {};
        if (request[5] == '\xE0')
            return QByteArray::fromHex("0300001611d00001000200c0010ac1020100c2020102");
        const QByteArray reference = request.mid(11, 2);
        if (request[17] == '\xF0')
            return QByteArray::fromHex("0300001b02f08032030000") + reference +
                   QByteArray::fromHex("000800000000f0000001000100f0");
        QByteArray reply = QByteArray::fromHex("0300001b02f08032030000") + reference +
                           QByteArray::fromHex("0002000600000401ff0400101234");
        if (!isSound) {
            for (unsigned left = 1 + m_random() % 3; left > 0; --left)
                reply[static_cast<qsizetype>(m_random() % reply.size())] = static_cast<char>(m_random());
        }
        return reply;
    }

    std::mt19937 m_random{1};
};

TEST(S7Connection, OneThatThePlcHasDroppedCostsNoScan)
{
    DamagedPlc plc;
    const platform::MovedPort moved(s7::Client::Port, plc.Port());
    TestEngine engine;
    const int index = engine.devices.Add(DeviceType::S7);
    DeviceInterfaceData& device = GetDevice(index);
    device.interfaceType = InterfaceType::ETHERNET;
    device.netAddress = TcpPeer::Address;
    device.timeout = 30;
    S7Driver::SettingsOf(device).cpuType = S7CpuType::S7_1200;
    S7Driver::SettingsOf(device).readChannels = {InBlock(S7DataType::Word, 0)};
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    plc.dropsConnection = true;
    device.requestTime = GetLocalTimeSeconds();
    DeviceStatus status = DEV_STATUS_BUSY;
    // Not as other tests poll, which wait for the PLC.
    while ((status = SendDeviceCommand(DEV_CMD_GET_DATA, index)) == DEV_STATUS_BUSY)
        std::this_thread::sleep_for(1ms);
    EXPECT_EQ(status, DEV_STATUS_DONE);
    EXPECT_EQ(GetScanValue(GetScanRecord(device, 0), 0).value, 0x1234);
    EXPECT_TRUE(TheEngine().recoveryDue[index]) << "it may have been restarted, and needs its outputs again";
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST(S7Client, SurvivesDamagedReplies)
{
    DamagedPlc plc;
    const platform::MovedPort moved(s7::Client::Port, plc.Port());
    s7::Client client;
    const s7::Place place{.length = 2};
    std::vector<std::uint8_t> bytes;
    std::vector<s7::ItemResult> results;
    for (int round = 0; round < 200; ++round) {
        plc.isSound = round % 2 == 0;
        // A damaged reply can leave it waiting for more.
        const s7::ConnectOptions options{.host = "127.0.0.1", .limit = plc.isSound ? Peer::Patience : 50ms};
        ASSERT_TRUE(Eventually([&] { return client.Connect(options); })) << client.Error().toStdString();
        const bool hasRead = client.Read({&place, 1}, bytes, results);
        EXPECT_EQ(bytes.size(), 2u);
        if (plc.isSound)
            EXPECT_TRUE(hasRead && bytes == (std::vector<std::uint8_t>{0x12, 0x34})) << client.Error().toStdString();
    }
}

} // namespace
