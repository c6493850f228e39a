// Instruments behind lines that lose, halve and hold up their replies. Each value tells its channel and its second, so
// the recording shows whose it is.

#include "common/time/clock.h"
#include "drivers/darwin/darwin_driver.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/hp34970/hp34970_driver.h"
#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/modbus/modbus_driver.h"
#include "drivers/universal/universal_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/scan/time_base.h"
#include "platform/io/fixed_ports.h"
#include "support/darwin_unit.h"
#include "support/dx_recorder.h"
#include "support/modbus_server.h"
#include "support/scpi_instrument.h"
#include "support/scripted_prompts.h"
#include "support/standard_recorder.h"
#include "support/test_engine.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace {

// The model

/// Of the channels 0, 1 and 2.
int ValueAt(int channel, TimeValue time)
{
    return 100 * channel + static_cast<int>(std::fmod(time, 100));
}

bool HadBetween(TimeValue first, TimeValue last, int channel, double value)
{
    while (first <= last && value != ValueAt(channel, first))
        ++first;
    return first <= last;
}

/// While it is bad, some replies arrive by half or not at all. The rest is lost, or comes late, and before all others.
template <class Link>
class BadLine : public Link {
public:
    using Link::Link;

    /// Returns when all that is due has arrived.
    void Deliver() const
    {
        while (m_heldUntil <= GetPerformanceSeconds())
            std::this_thread::yield();
    }

    std::atomic<bool> isBad = false;
    std::mt19937 random;

protected:
    QByteArray ReceiveSome() override
    {
        if (m_heldUntil <= GetPerformanceSeconds()) {
            if (IsOpen() && !m_held.isEmpty())
                Link::SendAll(std::exchange(m_held, {}));
            m_heldUntil = Never;
        }
        return Link::ReceiveSome();
    }

    void SendAll(const QByteArray& bytes) override
    {
        if (!IsOpen())
            return;
        if (m_heldUntil != Never) {
            m_held += bytes;
            return;
        }
        const bool isWhole = !isBad || random() % 4 != 0;
        const qsizetype part = isWhole ? bytes.size() : random() % 2 * (random() % bytes.size());
        if (part > 0)
            Link::SendAll(bytes.first(part));
        if (!isWhole && random() % 2 == 0) {
            m_held = bytes.sliced(part);
            m_heldUntil = GetPerformanceSeconds() + 0.2 + random() % 30 / 10.0;
        }
    }

private:
    static constexpr double Never = HUGE_VAL;

    /// What is late reaches no new connection.
    bool IsOpen()
    {
        if constexpr (std::is_same_v<Link, TcpPeer>) {
            this->Accept(std::chrono::milliseconds(0));
            if (std::exchange(m_connection, this->ConnectionCount()) != this->ConnectionCount())
                m_held.clear();
            return this->IsConnected();
        }
        return true;
    }

    QByteArray m_held;
    std::atomic<double> m_heldUntil = Never;
    int m_connection = 0;
};

class BadLines : public testing::TestWithParam<std::tuple<int, int>> {
protected:
    // The families

    void Wire(DeviceType type)
    {
        index = engine.devices.Add(type, Channels);
        isSerial ? WireToCom(index, ComNumber) : WireToTcp(index, network);
    }

    template <class Driver>
    auto& SettingsOf()
    {
        return Driver::SettingsOf(GetDevice(index));
    }

    Peer& Line() { return isSerial ? static_cast<Peer&>(serial) : network; }

    template <class Unit>
    void Serve(const std::shared_ptr<Unit>& unit)
    {
        show = [unit](int channel, int value) {
            const std::scoped_lock lock(unit->mutex);
            if constexpr (requires { unit->values; })
                unit->values[101 + channel] = value;
            else
                unit->channels[channel].raw = value;
        };
        unit->Serve(Line());
    }

    void ConnectModbus()
    {
        Wire(DeviceType::MODBUS);
        auto& settings = SettingsOf<ModbusDriver>();
        settings.rtu = true;
        settings.readList = {{.address = 30001}, {.address = 30201}, {.address = 30401}};
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0); // like a serial line
        const auto unit = std::make_shared<ModbusServer>(ends[1]);
        show = [unit](int channel, int value) {
            unit->With([=](modbus_mapping_t& objects) {
                objects.tab_input_registers[200 * channel] = static_cast<std::uint16_t>(value);
            });
        };
        const auto ask = [end = ends[0]](const QByteArray& request) {
            char reply[MODBUS_MAX_ADU_LENGTH];
            const bool isSent = write(end, request.data(), request.size()) == request.size();
            return QByteArray(reply, isSent ? read(end, reply, sizeof reply) : 0);
        };
        Line().Serve(ask, "");
    }

    void ConnectTextInstrument()
    {
        using enum ADLineType;
        Wire(DeviceType::ALLDRV);
        auto line = SettingsOf<UniversalDriver>().commands.begin();
        for (const char* number : {"0", "1", "2"}) {
            *line++ = {.type = Send, .text = number};
            *line++ = {.type = Receive};
            *line++ = {.type = Evaluate, .channelName = number, .position = "0", .length = 8};
        }
        const auto values = std::make_shared<std::array<std::atomic<int>, Channels>>();
        show = [values](int channel, int value) { values->at(channel) = value; };
        Line().Serve([values](const QByteArray& request) {
            return QByteArray::number(values->at(request.trimmed().toInt())) + '\n';
        });
    }

    template <class Settings>
    void UseOneCard(Settings& settings)
    {
        settings.cards[0] = settings.Family().MakeCard(0, 1);
        settings.cards[0].channels.resize(Channels);
    }

    void ConnectSwitchUnit()
    {
        Wire(DeviceType::Model34970A);
        UseOneCard(SettingsOf<HP34970Driver>() = HPDeviceSettings(DeviceType::Model34970A));
        const auto unit = std::make_shared<SwitchUnit>();
        unit->cards = {{1, "34901A"}};
        Serve(unit);
    }

    void ConnectMultimeter()
    {
        Wire(DeviceType::KE2701);
        UseOneCard(SettingsOf<KE2700Driver>() = KE2700SetupInfo(DeviceType::KE2701));
        const auto unit = std::make_shared<ScannerMultimeter>();
        unit->identification.replace("2700", "2701");
        Serve(unit);
    }

    void ConnectDarwin()
    {
        Wire(DeviceType::DA100);
        auto& settings = SettingsOf<DarwinDriver>() = DarwinSystemInfo(DeviceType::DA100);
        GetDevice(index).channels = settings.TotalChannels();
        const auto unit = std::make_shared<DarwinUnit>();
        for (int input = 1; input <= settings.TotalChannels(); ++input)
            unit->channels.push_back({.name = QByteArray::number(input).rightJustified(3, '0'), .decimals = 0});
        Serve(unit);
    }

    void ConnectChartRecorder()
    {
        Wire(DeviceType::HR2300);
        const auto unit = std::make_shared<StandardRecorder>();
        unit->channels.assign(Channels, {.decimals = 0});
        Serve(unit);
    }

    void ConnectPaperlessRecorder()
    {
        isSerial = true;
        Wire(DeviceType::DX1000);
        SettingsOf<DXDriver>() = DXSettingsInfo(DeviceType::DX1000);
        const auto unit = std::make_shared<DXRecorder>();
        unit->model = "DX1000";
        unit->channels = {{.number = 1, .decimals = 0}, {.number = 2, .decimals = 0}, {.number = 3, .decimals = 0}};
        Serve(unit);
    }

    // Recording

    void Run(double seconds, bool isBad)
    {
        serial.isBad = network.isBad = isBad;
        for (const double end = GetPerformanceSeconds() + seconds; GetPerformanceSeconds() < end;) {
            const bool isInJob = IsDeviceJobRunning(index); // which waits in real time
            if (isInJob)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            engine.clock.Advance(!isInJob ? 0.1 : isBad ? 0.01 : 0);
            ShowValues();
            isSerial ? serial.Deliver() : network.Deliver();
            for (int pass = 0; pass < 4; ++pass) {
                engine.clock.Advance(0);
                engine.Pass();
            }
        }
    }

    void ShowValues() const
    {
        for (int channel = 0; channel < Channels; ++channel)
            show(channel, ValueAt(channel, GetLocalTimeSeconds()));
    }

    static constexpr int Channels = 3;
    static constexpr int ComNumber = 9;
    ScriptedPrompts user;
    TestEngine engine;
    int index = 0;
    bool isSerial = std::get<1>(GetParam()) % 2;
    std::function<void(int channel, int value)> show;
    BadLine<TcpPeer> network;
    BadLine<PtyPeer> serial{ComNumber};
    const platform::MovedPort moved[3]{{1394, network.Port()}, {5025, network.Port()}, {34150, network.Port()}};

public:
    static constexpr std::pair<const char*, void (BadLines::*)()> Families[] = {
        {"Modbus", &BadLines::ConnectModbus},
        {"TextInstrument", &BadLines::ConnectTextInstrument},
        {"SwitchUnit", &BadLines::ConnectSwitchUnit},
        {"Multimeter", &BadLines::ConnectMultimeter},
        {"Darwin", &BadLines::ConnectDarwin},
        {"ChartRecorder", &BadLines::ConnectChartRecorder},
        {"PaperlessRecorder", &BadLines::ConnectPaperlessRecorder},
    };
};

/// Set ZELK_SEEDS for a longer search.
INSTANTIATE_TEST_SUITE_P(Seeds, BadLines,
                         testing::Combine(testing::Range<int>(0, std::size(BadLines::Families)),
                                          testing::Range(0, std::max(qEnvironmentVariableIntValue("ZELK_SEEDS"), 2))),
                         [](const auto& test) {
                             return BadLines::Families[std::get<0>(test.param)].first +
                                    std::to_string(std::get<1>(test.param));
                         });

TEST_P(BadLines, RecordNoValueOfAnotherChannelOrTime)
{
    const auto [family, seed] = GetParam();
    serial.random.seed(seed);
    network.random.seed(seed);
    (this->*Families[family].second)();
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    GetDevice(index).channels = static_cast<int>(GetDevice(index).channelNames.size());
    GetDevice(index).timeout = 0.2;
    const auto project = engine.MakeProject(index);
    AddDeviceChannels(*project, engine.devices.AddScripted().Index());
    SetScanInterval(*project, 3);
    ShowValues();
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const TimeValue begin = GetLocalTimeSeconds();
    Run(20, false);
    Run(50, true);
    Run(20, false);
    QueryDeviceInfo(index); // as the program does every minute while it does not know the channels
    Run(30, false);
    engine.Stop(*project);

    int scans = 0;
    for (RecordedDataReader reader(*project); reader.Next(); ++scans) {
        const TimeValue time = reader.Time();
        const bool isGood = time < begin + 19 || time > begin + 100;
        for (int channel = 0; channel < Channels; ++channel) {
            const ComputedValue value = reader.Value(channel);
            const bool isValid = IsStatusValid(value.status);
            ASSERT_TRUE(isValid || !isGood) << "channel " << channel << " lacks its value after " << time - begin;
            ASSERT_TRUE(!isValid || HadBetween(time - 1, time + 10, channel, value.value))
                << "channel " << channel << " has " << value.value << " at " << ValueAt(0, time);
        }
    }
    EXPECT_GE(scans, 39);
}

} // namespace
