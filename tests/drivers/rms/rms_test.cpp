#include "common/time/clock.h"
#include "common/time/time_zone.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/opened_device.h"
#include "drivers/rms/rms_driver.h"
#include "drivers/rms/rms_logger.h"
#include "drivers/rms/rms_logger_simulator.h"
#include "drivers/rms/rms_reports.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/tcp_socket.h"
#include "support/data_file_decoder.h"
#include "support/device_recording.h"
#include "support/logged_messages.h"
#include "support/scan_texts.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <QScopeGuard>

#include <gmock/gmock.h>

#include <limits>

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;

namespace {

class RMS : public testing::Test {
protected:
    RMS()
    {
        platform::TcpListener free;
        free.Listen(TcpPeer::Address, 0);
        TheDeviceManagerSettings().rmsGatewayPort = free.Port();
        free.Close();
        index = WireToTcp(engine.devices.Add(DeviceType::RMSLOGL, 3), peer);
        logger.Serve(peer);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }
    ~RMS() override
    {
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        SendDeviceCommand(DEV_CMD_SHUTDOWN, index);
        SendDeviceCommand(DEV_CMD_FREE_DEVICE_DATA, index);
    }

    static std::optional<platform::TcpSocket> Connect()
    {
        std::optional<platform::TcpSocket> socket;
        const bool connected = Eventually([&] {
            socket.emplace();
            socket->Create();
            socket->BeginConnect(TcpPeer::Address, TheDeviceManagerSettings().rmsGatewayPort);
            return socket->WaitConnected(100ms) == platform::ConnectProgress::Connected;
        });
        return connected ? std::move(socket) : std::nullopt;
    }

    /// Until the server closes.
    static QByteArray ReadAll(platform::TcpSocket& socket)
    {
        QByteArray received;
        std::array<std::uint8_t, 1000> buffer;
        while (const auto count = socket.Read(buffer, Peer::Patience)) {
            if (*count == 0)
                return "no end";
            received.append(reinterpret_cast<const char*>(buffer.data()), qsizetype(*count));
        }
        return received;
    }

    static QByteArray Ask(const QByteArray& request)
    {
        std::optional<platform::TcpSocket> socket = Connect();
        if (!socket)
            return "not connected";
        // In two segments.
        socket->Write(request.first(request.size() / 2), 1s);
        std::this_thread::sleep_for(20ms);
        socket->Write(request.sliced(request.size() / 2), 1s);
        return ReadAll(*socket);
    }

    /// The body of the reply, or else the whole.
    static QByteArray Post(const QByteArray& path, const QByteArray& hex)
    {
        const QByteArray body = QByteArray::fromHex(hex);
        const QByteArray reply =
            Ask("POST " + path + " HTTP/1.1\r\nContent-Length: " + QByteArray::number(body.size()) + "\r\n\r\n" + body);
        const QByteArray end = "\r\n\r\n";
        return reply.startsWith("HTTP/1.1 200 OK\r\n") ? reply.sliced(reply.indexOf(end) + end.size()).toHex() : reply;
    }

    DeviceStatus Download(TimeValue start, TimeValue end)
    {
        DeviceCommandBlock block(DEV_CMD_DOWNLOAD, index);
        block.text = QString("%1\n%2\n%3").arg(TestPath("Log.pro")).arg(start, 0, 'f').arg(end, 0, 'f');
        ProcessDeviceCommand(nullptr, block);
        EXPECT_EQ(block.text.isEmpty(), block.status != DEV_STATUS_CONTINUE);
        return block.status;
    }

    void Store(quint32 start, quint16 interval, int samples)
    {
        RMSLogger::Record record{start, interval};
        for (int sample = 0; sample < samples; ++sample)
            record.values += {100.0F + float(sample), -5};
        const std::scoped_lock lock(logger.mutex);
        logger.memory += record;
    }

    ScriptedPrompts user;
    TestEngine engine;
    RMSLogger logger;
    TcpPeer peer;
    int index = 0;
};

constexpr char Serial[] = "875da603"; // 61234567

TEST_F(RMS, RecordsItsValuesAndTheBatteryThatItReported)
{
    GetDevice(index).channels = 3;
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    EXPECT_EQ(RecordDevice(engine, index), "(4) 45.5 21.25");
    EXPECT_EQ(GetDevice(index).serial, "61234567");
    EXPECT_EQ(Post("/ZELKRMS/UPDATEMEASUREMENT", QByteArray("00") + Serial + "0000000000" + "57").size(), 8);
    logger.values[1] = std::numeric_limits<float>::quiet_NaN();
    EXPECT_EQ(RecordDevice(engine, index), "87 45.5 (4)");
    // One that measures a single quantity.
    logger.codes = {1};
    GetDevice(index).deviceInfoRead = false;
    SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
    EXPECT_EQ(RecordDevice(engine, index), "87 45.5 (4)");
    EXPECT_EQ(logger.unknown, 0);
}

TEST_F(RMS, AnotherProbeGivesNoValuesToTheChannelsOfTheOneBefore)
{
    SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)), "Bat%:(4) rH%:45.5 T°C:21.25");
    const auto plugIn = [this](const QList<quint8>& codes) {
        const std::scoped_lock lock(logger.mutex);
        logger.codes = codes;
    };
    plugIn({0, 2});
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)), "Bat%:(4) rH%:(4) T°C:21.25");
    EXPECT_FALSE(TheEngine().channelsUnknown[index]) << "the temperature goes on, and the humidity may come back";
    plugIn({33, 2}); // pressure in place of humidity
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)), "Bat%:(4) rH%:(4) T°C:21.25");
    EXPECT_THAT(LoggedMessageKinds(), ElementsAre(MessageKind::DeviceConfigurationReadError));
    QueryDeviceInfo(index); // as the program does every minute while it does not know the channels
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)), "Bat%:(4) PhPa:45.5 T°C:21.25");
}

TEST_F(RMS, ThePushServerAnswersAsLoggersExpect)
{
    GetDevice(index).serial = "61234567";
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const QByteArray now = [] {
        const auto seconds = quint32(GetTimeSecondsUtc());
        return QByteArray(reinterpret_cast<const char*>(&seconds), 4).toHex();
    }();
    const QByteArray refused = "HTTP/1.0 400 Bad Request\r\nServer: ZELK\r\n";
    const struct {
        QByteArray path;
        QByteArray body;
        QByteArray reply;
    } posts[] = {
        {"/ZELKRMS/RequestCommand", QByteArray(Serial) + "07", "02073c000000" + now + "0000001e000000"},
        {"/ZELKRMS/REQUESTCOMMAND", QByteArray(Serial) + "c0", "02c03c000000" + now + "0000011e0000000101010101"},
        {"/ZELKRMS/REQUESTCOMMAND", "0100000007", "010000000700"},
        {"/ZELKRMS/REQUESTCOMMAND", Serial, refused},
        {"/ZELKRMS/UPDATEMEASUREMENT", QByteArray("00") + Serial, refused},
        // It holds what could be a blank line.
        {"/ZELKRMS/UPDATEMEASUREMENT", QByteArray("0a0a0a0a") + "0a0a0a0d0a0d0a", now},
        {"/zelkrms/UPDATEMEASUREMENT", QByteArray("00") + Serial + "000000000057", ""},
    };
    for (const auto& post : posts)
        EXPECT_EQ(Post(post.path, post.body), post.reply) << post.path.toStdString() << ' ' << post.body.toStdString();
    // As the service takes it over while it measures.
    GetDevice(index).inUse = true;
    ReadDeviceLocalConfig(index, "1,30,0,0,0,0,0,0,0,0,0\n\n\n\n\n");
    GetDevice(index).inUse = false;
    EXPECT_EQ(Post("/ZELKRMS/REQUESTCOMMAND", QByteArray(Serial) + "07"), "02071e000000" + now + "0000011e000000");
    EXPECT_EQ(RMSDriver::SettingsOf(GetDevice(index)).quantities.size(), 3u);

    EXPECT_EQ(Ask("GET /ZELKRMS HTTP/1.1\r\n\r\n"), refused);
    EXPECT_EQ(Ask("POST /ZELKRMS\r\n\r\n"), refused);
    EXPECT_EQ(Ask("POST /ZELKRMS/UPDATEMEASUREMENT HTTP/1.1\r\n\r\n"), refused);
    EXPECT_EQ(Ask("PUT /ZELKRMS HTTP/1.1\r\n\r\n"), "");
    EXPECT_EQ(Ask("POST /" + QByteArray(20000, 'x')), "");
}

TEST_F(RMS, SilentConnectionsKeepNobodyOutAndEnd)
{
    std::vector<std::optional<platform::TcpSocket>> silent(200);
    for (auto& socket : silent)
        socket = Connect();
    EXPECT_EQ(Post("/ZELKRMS/X", "41"), "4100");
    silent.back()->Write("POST /ZELKRMS/X HTTP/1.1\r\nContent-Length: 5\r\n\r\nA", 1s);
    // Once the server has read it.
    EXPECT_EQ(Post("/ZELKRMS/X", "41"), "4100");
    engine.clock.Advance(3);
    EXPECT_EQ(ReadAll(*silent.back()), "HTTP/1.0 408 Request Timeout\r\nServer: ZELK\r\n");
}

TEST_F(RMS, ThePushServerFollowsItsPortAndRunsWhileThereIsADevice)
{
    platform::TcpListener other;
    ASSERT_TRUE(other.Listen({}, 0));
    TheDeviceManagerSettings().rmsGatewayPort = other.Port();
    EXPECT_TRUE(Eventually([] {
        const std::vector<MessageKind> kinds = LoggedMessageKinds();
        return std::ranges::count(kinds, MessageKind::RmsServerPortError) == 1;
    }));
    other.Close();
    EXPECT_EQ(Post("/ZELKRMS/X", "41"), "4100");

    const int second = engine.devices.Add(DeviceType::RMSLOGL, 4);
    SendDeviceCommand(DEV_CMD_FREE_DEVICE_DATA, second);
    EXPECT_EQ(Post("/ZELKRMS/X", "41"), "4100");
    SendDeviceCommand(DEV_CMD_FREE_DEVICE_DATA, index);
    EXPECT_TRUE(Eventually([] {
        platform::TcpSocket socket;
        socket.Create();
        socket.BeginConnect(TcpPeer::Address, TheDeviceManagerSettings().rmsGatewayPort);
        return socket.WaitConnected(100ms) == platform::ConnectProgress::Failed;
    }));
}

TEST_F(RMS, AGatewaysProbesAreKeptAndShowTheirBatteries)
{
    const int gateway = WireToTcp(engine.devices.Add(DeviceType::RMSLOGR, 1), peer);
    DeviceInterfaceData& device = GetDevice(gateway);
    logger.serialNumber = 258;
    logger.codes = {}; // it measures nothing itself
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, gateway), DEV_STATUS_CONTINUE);
    EXPECT_EQ(device.serial, "258");
    // Two probes and the beginning of a third.
    const QByteArray head = "00000000"
                            "00";
    const QByteArray filler = "0000000000000000";
    const QByteArray probeA = head + "41" + filler +
                              "5a"
                              "00000000"
                              "02"
                              "010000000000"
                              "020000000000";
    const QByteArray probeB = head + "42" + filler +
                              "32"
                              "00000000"
                              "01"
                              "210000000000";
    for (int round = 0; round < 2; ++round)
        EXPECT_EQ(Post("/ZELKRMS/UPDATEGATEWAYCHUNKED2", "0201000000" + probeA + probeB + head + "43").size(), 8);
    const std::vector<GWDeviceInfo> probes = TheRMSReports().ProbesOf("258");
    ASSERT_EQ(probes.size(), 2u);

    RMSDriver::SettingsOf(device).gatewayDevices = probes;
    device.channels = 5;
    const QByteArray lines = FormatDeviceLocalConfig(gateway);
    ReadDeviceLocalConfig(gateway, lines.mid(lines.indexOf('\n') + 1));
    EXPECT_EQ(FormatDeviceLocalConfig(gateway), lines);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, gateway);
    EXPECT_EQ(device.channelNames.join(' '), "A-Bat A-rH A-T B-Bat B-P");
    EXPECT_EQ(RecordDevice(engine, gateway), "90 (4) (4) 50 (4)");

    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, gateway), DEV_STATUS_CONTINUE);
    const auto pollsTo = [&](DeviceStatus status) {
        return Eventually([&] {
            engine.clock.Advance(5);
            SendDeviceCommand(DEV_CMD_KEEP_ALIVE, gateway);
            return PollDevice(gateway) == status;
        });
    };
    EXPECT_TRUE(pollsTo(DEV_STATUS_DONE));
    peer.Vanish();
    EXPECT_TRUE(pollsTo(DEV_STATUS_ERROR));
    peer.Return();
    logger.Serve(peer);
    EXPECT_TRUE(pollsTo(DEV_STATUS_DONE));
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, gateway);
}

TEST(RMSChannels, HaveNamesOfTheirOwn)
{
    RMSDeviceSettings settings;
    settings.quantities = {RMSBattery, 2, 2};
    EXPECT_EQ(settings.ChannelNames(DeviceType::RMSLOGL).join('|'), "Bat|T|T3");
    settings.quantities = {RMSBattery, 3, 77};
    EXPECT_EQ(settings.ChannelNames(DeviceType::RMSLOGL).join('|'), "Bat|2|---");
    settings.gatewayDevices = {{.serialNumber = 61234567, .address = "A", .quantities = {RMSBattery, 33, 48}}};
    EXPECT_EQ(settings.ChannelNames(DeviceType::RMSLOGR).join('|'), "61234567-B|61234567-P|61234567-3");
}

TEST_F(RMS, TheMemoryBecomesAProject)
{
    ASSERT_TRUE(UseTimeZone("America/Los_Angeles"));
    const auto restoreZone = qScopeGuard([] { UseTimeZone("UTC"); });
    const TimeValue end = GetLocalTimeSeconds();
    const TimeValue start = end - 600;
    const auto utc = quint32(RemoveTimeZoneShift(start));
    Store(999'999, 60, 3);
    Store(utc - 120, 60, 8);
    Store(utc + 360, 60, 20);
    const float endMark = std::bit_cast<float>(0xFFFFFFFF);
    logger.memory[1].values += {endMark, 1, 2, 3};
    logger.memory[2].values[0] = 8e31F;
    ASSERT_EQ(Download(start, end), DEV_STATUS_CONTINUE);
    // The end in UTC, which is ahead.
    EXPECT_EQ(logger.askedEnd, utc + 600);
    const DecodedFile file = DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath("Log.dat")));
    ASSERT_EQ(file.blocks.size(), 11u) << file.fault;
    EXPECT_NEAR(file.blocks.front().time, start, 0.01);
    EXPECT_NEAR(file.blocks.back().time, end, 0.01);
    EXPECT_EQ(file.blocks[0].values[0], (DecodedValue{0, 102}));
    EXPECT_EQ(file.blocks[0].values[1], (DecodedValue{0, -5}));
    EXPECT_EQ(file.blocks[6].values[0]->status, 2);

    logger.memory[2].kind = 3;
    EXPECT_EQ(Download(start, end), DEV_STATUS_ERROR);
    logger.memory[2].kind = 5;

    // A gap waits for a logger that does not answer.
    logger.hangsUpOnStart = true;
    GapDownloader& gaps = *GapDownloader::Of(DeviceType::RMSLOGL);
    gaps.Queue(index, {start, end}, 0);
    gaps.Stop();
    gaps.RunPass();
    EXPECT_TRUE(gaps.HasGaps(index));
}

TEST_F(RMS, ALoggerThatHasReplacedAnotherIsNotAskedForItsGap)
{
    GetDevice(index).serial = "61234567";
    logger.serialNumber = 5;
    Store(quint32(RemoveTimeZoneShift(GetLocalTimeSeconds())) - 600, 60, 8);
    GapDownloader& gaps = *GapDownloader::Of(DeviceType::RMSLOGL);
    gaps.Queue(index, {GetLocalTimeSeconds() - 600, GetLocalTimeSeconds()}, 0);
    gaps.Stop();
    gaps.RunPass();
    EXPECT_FALSE(gaps.HasGaps(index));
    EXPECT_EQ(logger.askedEnd, 0u);
}

TEST_F(RMS, TheMemoryOfAnotherProbeFillsNoGap)
{
    SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
    {
        const std::scoped_lock lock(logger.mutex);
        logger.codes = {33, 2}; // pressure in place of humidity
    }
    Store(quint32(RemoveTimeZoneShift(GetLocalTimeSeconds())) - 600, 60, 8);
    GapDownloader& gaps = *GapDownloader::Of(DeviceType::RMSLOGL);
    gaps.Queue(index, {GetLocalTimeSeconds() - 600, GetLocalTimeSeconds()}, 0);
    gaps.Stop();
    gaps.RunPass();
    EXPECT_FALSE(gaps.HasGaps(index));
    EXPECT_EQ(logger.askedEnd, 0u);
}

TEST_F(RMS, AGapAcrossTheEndOfSummerTimeIsReadWhole)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    const auto restoreZone = qScopeGuard([] { UseTimeZone("UTC"); });
    Store(1729990200 - 600, 60, 60); // from 2:40 on, 20 minutes before the clock is put back
    const auto at = [](int minute) {
        return MakeTimeValue({.day = 27, .month = 10, .year = 2024, .hour = 2, .minute = minute});
    };
    const OpenedDevice opened(index);
    const auto samples = ReadRMSSamples(index, {at(50), at(10)}, [](double, double) { return true; });
    ASSERT_TRUE(samples);
    ASSERT_EQ(samples->size(), 21u);
    EXPECT_EQ(samples->front().time, at(50));
    EXPECT_EQ(samples->back().time, at(10));
}

TEST_F(RMS, AnOutageIsFilledFromItsMemoryOnceItHasAnswered)
{
    GetDevice(index).channels = 3;
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    RMSDriver::SettingsOf(GetDevice(index)).sampleInterval = 10;
    const auto project = engine.MakeProject(index);
    project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const auto record = [this](int seconds) {
        for (int step = 0; step < 4 * seconds; ++step) {
            engine.Run(0.25);
            std::this_thread::sleep_for(2ms);
        }
    };
    const TimeValue start = GetLocalTimeSeconds();
    record(5);
    peer.Vanish();
    record(30);
    Store(quint32(RemoveTimeZoneShift(start)) - 10, 1, 200);
    peer.Return();
    logger.Serve(peer);
    record(10);
    GapDownloader& gaps = *GapDownloader::Of(DeviceType::RMSLOGL);
    // Its thread would wait on the test's clock, and so set it forward.
    gaps.Stop();
    EXPECT_TRUE(gaps.HasGaps(index));
    EXPECT_EQ(Download(start, start + 10), DEV_STATUS_CANCELLED);
    record(30);
    EXPECT_TRUE(Eventually([this] {
        engine.Pass();
        return !GetDevice(index).pollStart;
    }));
    gaps.RunPass();
    EXPECT_FALSE(gaps.HasGaps(index));
    record(100);
    engine.Stop(*project);
    const DecodedFile file = DataFileDecoder({.channels = 3}).Decode(ReadTestFile(TestPath("Plant.dat")));
    const auto filled = std::ranges::count_if(file.blocks, [](const DecodedBlock& block) {
        return block.values[1]->status == 0 && block.values[1]->value >= 100 && block.values[0]->status == 4;
    });
    EXPECT_GE(filled, 25) << file.fault;
}

} // namespace
