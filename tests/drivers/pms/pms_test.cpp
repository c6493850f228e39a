#include "common/time/clock.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/pms/pms_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/scan/time_base.h"
#include "pms_simulator.h"
#include "support/data_file_decoder.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr int ComNumber = 7;

class PMS : public testing::Test {
protected:
    ~PMS() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Connect(bool serial = false)
    {
        line = serial ? std::make_unique<PtyPeer>(ComNumber) : nullptr;
        instrument = std::make_unique<PMSSimulator>(line ? std::optional(line->Descriptor()) : std::nullopt);
        device().netAddress = TcpPeer::Address;
        serial ? WireToCom(index, ComNumber) : WireToCom(index, instrument->server->Port(), InterfaceType::ETHERNET);
        device().secAddress = PMSSimulator::Unit;
        PMSDeviceInfo& settings = PMSDriver::SettingsOf(device());
        settings.particleChannels = 3;
        settings.sampleRate = 1;
        settings.automaticStart = true;
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

    void Prepare()
    {
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    /// "7" stands for a value, "(4)" for a status.
    QString Poll()
    {
        if (const DeviceStatus status = PollDevice(index); status != DEV_STATUS_DONE)
            return Format("status %d", static_cast<int>(status));
        QStringList texts;
        for (int channel = 0; channel < device().scanChannelCount; ++channel) {
            const DeviceScanValue value = GetScanValue(GetScanRecord(device(), 0), channel);
            texts += value.status == ValueStatus::Valid ? QString::number(value.value)
                                                        : Format("(%d)", static_cast<int>(value.status));
        }
        return texts.join(' ');
    }

    DeviceInterfaceData& device() const { return GetDevice(index); }

    ScriptedPrompts user;
    TestEngine engine;
    std::unique_ptr<PtyPeer> line;
    std::unique_ptr<PMSSimulator> instrument;
    const int index = engine.devices.Add(DeviceType::PMS, 10);
};

TEST_F(PMS, KeepsItsSettingsInTheirLines)
{
    PMSDriver::SettingsOf(device()) = {};
    EXPECT_EQ(FormatDeviceLocalConfig(index), "#LOCAL:\r\n6,60.000000,0,0,0,0,0,0,0,0\r\n\r\n\r\n\r\n\r\n\r\n");
}

TEST_F(PMS, GivesTheNewestSampleAndReleasesThoseBeforeIt)
{
    for (const bool serial : {false, true}) {
        SCOPED_TRACE(serial);
        Connect(serial);
        Prepare();
        EXPECT_EQ(device().serial, "LASAIR 12345");
        EXPECT_EQ(device().channelInfo.back().unit, "SKIP");
        EXPECT_TRUE(instrument->server->Coil(PMSSimulator::Run));
        for (const int number : {5, 6, 7})
            instrument->Add(GetLocalTimeSeconds(), number);
        EXPECT_EQ(Poll(), "17 18 1 19 20 7 0.5 70 700000 (4)");
        EXPECT_EQ(instrument->Queued(), 1);

        // The first sample after the instrument has stopped still counts.
        const auto replace = [this](int number, int state) {
            instrument->Add(GetLocalTimeSeconds(), number, state);
            return Poll();
        };
        EXPECT_EQ(replace(8, 0), "17 18 0 19 20 8 0.5 80 800000 (4)");
        EXPECT_EQ(replace(9, 0), "17 18 0 19 20 (4) (4) (4) (4) (4)");
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        EXPECT_FALSE(instrument->server->Coil(PMSSimulator::Run));
    }
}

TEST_F(PMS, TakesNoValueFromAnOldSampleAnEmptyQueueOrARefusal)
{
    const QString nothing = "(4) (4) (4) (4) (4) (4) (4) (4) (4) (4)";
    Connect();
    Prepare();
    EXPECT_EQ(Poll(), nothing);
    instrument->Add(GetLocalTimeSeconds() - 3, 1);
    EXPECT_EQ(Poll(), nothing);
    EXPECT_EQ(instrument->Queued(), 0);

    // Whatever the instrument's clock shows, what comes into the cleared queue is new, until it comes no more.
    for (const int number : {2, 3, 4}) {
        engine.clock.Advance(1);
        instrument->Add(GetLocalTimeSeconds() - SecondsPerHour, number);
        const QString values = Format("17 18 1 19 20 %d 0.5 %d %d (4)", number, number * 10, number * 100'000);
        EXPECT_EQ(Poll(), number == 2 ? nothing : values);
    }
    engine.clock.Advance(5);
    EXPECT_EQ(Poll(), nothing);
    EXPECT_EQ(instrument->Queued(), 0);

    device().retries = 0;
    instrument->isStuck = true;
    instrument->Add(GetLocalTimeSeconds(), 1);
    instrument->Add(GetLocalTimeSeconds(), 2);
    EXPECT_EQ(Poll(), Format("status %d", static_cast<int>(DEV_STATUS_ERROR)));
    instrument->server->With([](modbus_mapping_t& objects) { return objects.tab_input_registers[14] = 60000; });
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_ERROR);
}

/// The test's clock, whose sleeps now take their time. Otherwise the wait for a reply is over before a busy computer
/// has sent one.
class UnhurriedClock : public platform::ClockSource {
public:
    explicit UnhurriedClock(TestClock& clock) : m_clock(clock) { platform::SetClockSource(this); }
    ~UnhurriedClock() override { platform::SetClockSource(&m_clock); }

    std::int64_t UtcMilliseconds() override { return m_clock.UtcMilliseconds(); }
    int ZoneOffsetSeconds(std::int64_t utcSeconds) override { return m_clock.ZoneOffsetSeconds(utcSeconds); }
    double MonotonicSeconds() override { return m_clock.MonotonicSeconds(); }
    void Sleep(int milliseconds) override
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        m_clock.Sleep(milliseconds);
    }

private:
    TestClock& m_clock;
};

TEST_F(PMS, LeavesNoHoleBehindAnOutage)
{
    const UnhurriedClock clock(engine.clock);
    constexpr int Rate = 10;
    Connect();
    PMSDriver::SettingsOf(device()).sampleRate = Rate;
    ScriptedDevice& neighbour = engine.devices.AddScripted(1);
    const auto project = engine.MakeProject(index);
    SetScanInterval(*project, Rate);
    AddDeviceChannels(*project, neighbour.Index());
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    int number = 0;
    const auto measure = [&](int samples) {
        while (samples-- > 0) {
            instrument->Add(GetLocalTimeSeconds(), ++number);
            for (int step = 0; step < Rate; ++step) {
                engine.Run(1, 1);
                // The clock must not outrun an instrument that is there.
                while ((device().pollStart && IsNetDeviceConnected(index)) || IsDeviceJobRunning(index)) {
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                    engine.Pass();
                }
            }
        }
    };
    measure(5);
    instrument->server->Stop();
    measure(20);
    // It takes no sample rate while it runs.
    instrument->server->With([](modbus_mapping_t& objects) { return objects.nb_registers = 2; });
    instrument->server->Start();
    measure(10);
    engine.Stop(*project);

    const DecodedFile file = DataFileDecoder({.channels = 11}).Decode(ReadTestFile(project->files.dataFile));
    EXPECT_EQ(file.fault, "");
    EXPECT_GT(file.blocks.size(), 30u);
    for (const DecodedBlock& block : file.blocks) {
        const double seconds = block.time - file.blocks.front().time;
        EXPECT_EQ(block.values[10]->status, 0);
        EXPECT_EQ(block.values[5]->status, 0) << seconds;
        EXPECT_NEAR(block.values[5]->value, seconds / Rate + 1, 2.1);
    }
}

TEST_F(PMS, KeepsWhatItHasReadOfABacklogWhenTheMeasurementStops)
{
    const UnhurriedClock clock(engine.clock);
    Connect();
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const auto measure = [&](int seconds) {
        for (int second = 0; second < seconds; ++second) {
            instrument->Add(GetLocalTimeSeconds(), 7);
            engine.Run(1, 1);
            while (device().pollStart && IsNetDeviceConnected(index) && !IsDeviceJobRunning(index)) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                engine.Pass();
            }
        }
    };
    measure(5);
    instrument->server->Stop();
    measure(100);
    instrument->server->Start();
    const int backlog = instrument->Queued();
    while (!IsDeviceJobRunning(index))
        measure(1);
    EXPECT_TRUE(Eventually([&] { return instrument->Queued() < backlog - 10; }));
    EXPECT_TRUE(IsDeviceJobRunning(index));
    engine.Stop(*project);
    engine.Run(60, 1);
    const DecodedFile file = DataFileDecoder({.channels = 10}).Decode(ReadTestFile(project->files.dataFile));
    ASSERT_GT(file.blocks.size(), 10u);
    EXPECT_EQ(file.blocks[8].values[5]->status, 0);
}

TEST_F(PMS, DownloadsWhatTheInstrumentHasStored)
{
    Connect();
    const double first = GetLocalTimeSeconds() - 1000;
    for (const auto& [number, seconds] : {std::pair(1, 0), std::pair(2, 60), std::pair(3, 360), std::pair(4, 420)})
        instrument->Add(first + seconds, number);
    const auto download = [this](const QString& name) {
        user.files = {{TestPath(name + ".pro")}};
        DeviceCommandBlock block(DEV_CMD_DOWNLOAD, index);
        ProcessDeviceCommand(nullptr, block);
        return DataFileDecoder({.channels = 9}).Decode(ReadTestFile(TestPath(name + ".dat"))).blocks;
    };
    // What an earlier download had read when the program was cut off. It had not released the second.
    QByteArray left;
    for (const auto& [seconds, number] : {std::pair(-60, 9), std::pair(0, 1)}) {
        const auto registers = PMSSimulator::Registers(static_cast<std::uint32_t>(first + seconds - 18000), number, 1);
        for (const std::uint16_t word : registers)
            left.append(static_cast<char>(word >> 8)).append(static_cast<char>(word));
    }
    WriteTestFile(TestPath("A.21.samples"), left);
    // The same of an instrument with more channels.
    WriteTestFile(TestPath("A.23.samples"), QByteArray(46, 1));

    instrument->failsAfter = 3;
    const auto blocks = download("A");
    ASSERT_EQ(blocks.size(), 4u);
    EXPECT_EQ(blocks[0].values[5], (DecodedValue{0, 9}));
    EXPECT_EQ(blocks[3].values[8], (DecodedValue{0, 300'000}));
    EXPECT_NEAR(blocks[3].time, first + 360, 1);
    EXPECT_THAT(ReadTestFile(TestPath("A.pro")).toStdString(), HasSubstr("LASAIR 12345"));
    EXPECT_THAT(user.shown.join('\n').toStdString(), HasSubstr("broke off"));
    EXPECT_EQ(instrument->Queued(), 1);

    instrument->server->With([](modbus_mapping_t& objects) { return objects.nb_input_registers = 1000; });
    EXPECT_EQ(download("B").size(), 1u);
    EXPECT_TRUE(download("C").empty());
    EXPECT_EQ(user.shown.last(), "No data available!");

    instrument->isStuck = true;
    instrument->Add(first + 500, 5);
    instrument->Add(first + 560, 6);
    EXPECT_EQ(download("D").size(), 1u);
}

} // namespace
