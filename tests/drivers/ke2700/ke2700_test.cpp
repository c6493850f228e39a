#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/settings/alarm_action.h"
#include "platform/io/fixed_ports.h"
#include "platform/library.h"
#include "support/data_file_decoder.h"
#include "support/logged_messages.h"
#include "support/outage.h"
#include "support/scan_texts.h"
#include "support/scpi_instrument.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/test_project.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int ComNumber = 9;
constexpr int BusAddress = 16;
constexpr int SmallCard = 1;

enum class Link {
    Network,
    Serial,
    Bus
};

/// The library that stands in for the bus.
class Bus {
public:
    using Responder = std::function<std::string(const std::string&)>;

    explicit Bus(Responder responder) : m_responder(std::move(responder))
    {
        const QString path = STANDIN_DIR + "/libgpib.so";
        qputenv("ZELK_GPIB_LIBRARY", path.toUtf8());
        EXPECT_TRUE(m_library.Load(path) && m_library.Resolve("StandInServe", m_serve) &&
                    m_library.Resolve("StandInTakeCalls", takeCalls));
        m_serve(&m_responder);
    }
    ~Bus()
    {
        m_serve(nullptr);
        ShutdownPorts();
    }

    const char* (*takeCalls)() = nullptr;

private:
    platform::Library m_library;
    void (*m_serve)(const Responder*) = nullptr;
    const Responder m_responder;
};

class ScannerMultimeters : public testing::Test {
protected:
    ~ScannerMultimeters() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Connect(const std::vector<int>& cards, DeviceType type = DeviceType::KE2701, Link link = Link::Network)
    {
        index = engine.devices.Add(type, 1);
        if (link == Link::Network) {
            WireToTcp(index, peer);
        } else if (link == Link::Serial) {
            line.emplace(ComNumber);
            WireToCom(index, ComNumber);
        } else {
            bus.emplace([this](const std::string& message) {
                return instrument.Respond(QByteArray::fromStdString(message)).toStdString();
            });
            WireToCom(index, BusAddress, InterfaceType::GPIB);
        }
        Settings() = KE2700SetupInfo(type);
        QByteArrayList models;
        for (int slot = 0; slot < std::ssize(cards); ++slot) {
            Settings().cards[slot] = Settings().Family().MakeCard(slot, cards[slot]);
            models += cards[slot] == 0 ? "NONE" : Settings().Family().models[cards[slot]].name;
        }
        instrument.cards = models.join(',');
        instrument.identification.replace("2700", QByteArray(GetDeviceTypeName(type).toLatin1()).sliced(2));
        UpdateInputs();
        if (link != Link::Bus)
            instrument.Serve(link == Link::Network ? static_cast<Peer&>(peer) : *line);
    }

    void UpdateInputs()
    {
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        GetDevice(index).channels = static_cast<int>(GetDevice(index).channelNames.size());
        InitDeviceIoLists();
    }

    void KeepChannels(int slot, int count)
    {
        auto& channels = Settings().cards[slot].channels;
        channels.resize(count);
        UpdateInputs();
    }

    DeviceStatus Prepare()
    {
        const DeviceStatus status = SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        return status == DEV_STATUS_CONTINUE ? SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index) : status;
    }

    /// As the measurement does for a device whose outputs wait.
    void WriteOutputs()
    {
        EXPECT_TRUE(Eventually([this] {
            engine.clock.Advance(0.01);
            return SendDeviceCommand(DEV_CMD_WRITE_OUTPUTS, index) != DEV_STATUS_NOT_AVAILABLE;
        }));
    }

    void Switch(bool on)
    {
        for (const char* output : {"DO1", "DO5", "R201", "R202", "R205", "D303", "D408"})
            EXPECT_TRUE(SetDigitalOutputByName(Name(output), on, true)) << output;
        SetDigitalOutputs(index);
        WriteOutputs();
    }

    QString Name(const char* output) const { return GetDevice(index).name + ": " + output; }
    KE2700SetupInfo& Settings() { return KE2700Driver::SettingsOf(GetDevice(index)); }

    ScriptedPrompts user;
    TestEngine engine;
    ScannerMultimeter instrument;
    TcpPeer peer;
    const platform::MovedPort moved{1394, peer.Port()};
    std::optional<PtyPeer> line;
    std::optional<Bus> bus;
    int index = 0;
};

} // namespace

TEST_F(ScannerMultimeters, MeasureEveryFunctionTheTotalizerAndTheDigitalInputs)
{
    Connect({SmallCard, InputOutputCard, DigitalCard}, DeviceType::KE2750);
    const CardFamily& family = Settings().Family();
    auto& channels = Settings().cards[0].channels;
    for (int function = 1; function < std::ssize(family.voltageFunctions); ++function) {
        channels[function - 1].function = function;
        channels[function - 1].range = 1;
        channels[function - 1].averaging = function % 3;
        family.LimitIndexes(channels[function - 1]);
    }
    channels[8].function = 0;
    channels[21].function = 2;
    family.LimitIndexes(channels[21]);
    Settings().cards[1].counter = {.enabled = 1, .width = 2};
    Settings().cards[2].portUse = 4;
    KeepChannels(1, 1);
    KeepChannels(2, 0);
    instrument.values = {{102, 9.9e37}, {103, -9.9e37}, {201, -2.5}};
    instrument.inSingleBytes = true;
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE) << user.shown.join('\n').toStdString();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)),
              "101V:101 102V:(1) 103Ohm:(1) 104Ohm:104 105°C:105 106°C:106 107Hz:107 108°C:108 109SKIP:(4) 110V:110 "
              "111V:111 112V:112 113V:113 114V:114 115V:115 116V:116 117V:117 118V:118 119V:119 120V:120 121A:121 "
              "122A:122 201V:-2.5 225:4464 D301:1 D302:0 D303:0 D304:0 D305:0 D306:0 D307:0 D308:0");
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, AreMeasuredAndSwitchedOverASerialLineOfEitherLineEnd)
{
    for (const char* lineEnd : {"\r\n", "\r"}) {
        SCOPED_TRACE(lineEnd);
        instrument.lineEnd = lineEnd;
        Connect({SmallCard, RelayCard}, DeviceType::KE2700, Link::Serial);
        GetDevice(index).timeout = 1;
        KeepChannels(0, 2);
        ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
        EXPECT_EQ(PollDevice(index), DEV_STATUS_DONE);
        EXPECT_EQ(ScanText(GetDevice(index)), "101V:101 102V:102");
        GetDevice(index).inUse = true;
        ASSERT_TRUE(SetDigitalOutputByName(Name("R207"), true, true));
        SetDigitalOutputs(index);
        WriteOutputs();
        EXPECT_THAT(instrument.closedRelays, ElementsAre(207));
        EXPECT_FALSE(GetDevice(index).outputFailed);
        GetDevice(index).inUse = false;
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        line.reset();
    }
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, OnTheBusHaveTheTimeThatTheirScanTakes)
{
    Connect({SmallCard, InputOutputCard}, DeviceType::KE2700, Link::Bus);
    GetDevice(index).timeout = 1;
    Settings().cards[1].counter.enabled = 1;
    KeepChannels(0, 2);
    KeepChannels(1, 0);
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    Settings().scanTime = 20;
    bus->takeCalls();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    // The library's codes for 30 s and then for 1 s.
    EXPECT_THAT(bus->takeCalls(), testing::ContainsRegex("ibtmo\\(14\\).*ibtmo\\(11\\)"));
    EXPECT_EQ(ScanText(GetDevice(index)), "101V:101 102V:102 225:70000");
    ASSERT_TRUE(SetDigitalOutputByName(Name("D216"), true, true));
    SetDigitalOutputs(index);
    WriteOutputs();
    EXPECT_EQ(instrument.ports[221], 0x8000);
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, MayHaveATotalizerAlone)
{
    Connect({SmallCard, InputOutputCard});
    for (Card& card : Settings().cards) {
        for (CardChannel& channel : card.channels)
            channel.function = 0;
    }
    Settings().cards[1].counter.enabled = 1;
    KeepChannels(0, 1);
    KeepChannels(1, 1);
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    for (const char* cards : {"as it was set up", "changed, but refused by the instrument"}) {
        SCOPED_TRACE(cards);
        ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        EXPECT_EQ(ScanText(GetDevice(index)), "101SKIP:(4) 201SKIP:(4) 225:70000");
        Settings().cards[0] = Settings().Family().MakeCard(0, SmallCard);
    }
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, GetTimeToSettleForSlowChannels)
{
    Connect({SmallCard});
    KeepChannels(0, 3);
    const auto secondsToPrepare = [this] {
        const double start = engine.clock.MonotonicSeconds();
        EXPECT_EQ(Prepare(), DEV_STATUS_CONTINUE);
        const double seconds = engine.clock.MonotonicSeconds() - start;
        EXPECT_EQ(PollDevice(index), DEV_STATUS_DONE);
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        return seconds;
    };
    const double usual = secondsToPrepare();
    for (const int row : {1, 2})
        Settings().cards[0].channels[row].time = 12;
    EXPECT_NEAR(secondsToPrepare() - usual, 30, 0.5);
}

TEST_F(ScannerMultimeters, StartOnlyWithTheConfiguredCardsAndAtTheRearInputs)
{
    Connect({SmallCard, 0});
    KeepChannels(0, 2);
    instrument.cards = "7700,7701";
    EXPECT_EQ(Prepare(), DEV_STATUS_CONFIG_DIFFERS);
    instrument.cards = "7700,NONE";
    instrument.frontInputs = true;
    EXPECT_EQ(Prepare(), DEV_STATUS_CANCELLED);
    user.answers = {REQ_CONFIRMED};
    instrument.values[0] = 7;
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)), "101:7 102SKIP:(4)");
    Settings().cards[0].channels.clear();
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_EQ(Prepare(), DEV_STATUS_CONFIG_PROBLEM);
}

TEST_F(ScannerMultimeters, AskOnceAboutTheFrontInputsAndNeverAtAnUnattendedStart)
{
    struct Unattended : MeasurementControl {
        bool IsStartingUnattended() override { return true; }
    };
    Connect({SmallCard});
    KeepChannels(0, 2);
    instrument.frontInputs = true;
    {
        Unattended start;
        const Connection<MeasurementControl> connection(start);
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CANCELLED);
        EXPECT_THAT(user.shown, IsEmpty());
        EXPECT_THAT(LoggedMessageKinds(), ElementsAre(MessageKind::DeviceNotReady));
    }
    const auto project = engine.MakeProject(index);
    EXPECT_NE(engine.Start(*project), StartResult::Started);
    EXPECT_EQ(user.shown.count("Warning! FR-Switch is set to front inputs."), 1) << user.shown.join('\n').toStdString();
}

TEST_F(ScannerMultimeters, TakeTheTimeAndTheChannelsThatAScriptSends)
{
    Connect({SmallCard});
    KeepChannels(0, 2);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    DeviceCommandBlock start(DEV_CMD_PREPARE_MEASUREMENT, index);
    start.setClock = true;
    ProcessDeviceCommand(nullptr, start);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(instrument.CountOf("SYSTem:DATE 2024,12,24"), 1);

    DeviceCommandBlock block(DEV_CMD_DEVICE_CONFIGURATION, index);
    block.text = "101,0\n102,7,99,-1\n999,1,1,1\n";
    block.parameter = 1;
    ProcessDeviceCommand(nullptr, block);
    EXPECT_EQ(Settings().cards[0].channels[1], (CardChannel{.number = 102, .function = 7, .range = 4, .time = 0}));
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)), "101SKIP:(4) 102Hz:102");

    Settings().cards[0] = Settings().Family().MakeCard(0, SmallCard);
    block.text = "103,4";
    block.parameter = 0;
    ProcessDeviceCommand(nullptr, block);
    EXPECT_FALSE(Settings().cards[0].channels[12].IsMeasured()) << "113 has its sense wires";
}

TEST_F(ScannerMultimeters, AreSetUpAnewWhenTheyComeBack)
{
    Connect({SmallCard});
    KeepChannels(0, 2);
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    GetDevice(index).timeout = 1;
    TcpPeer resetPort;
    const platform::MovedPort movedReset(2701, resetPort.Port());
    peer.Vanish();
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    EXPECT_EQ(resetPort.Read(6), "KI2701");
    const int setups = instrument.CountOf("*RST");
    // A connect that is under way must not be reset by what ended the lost connection.
    peer.Return(0);
    XNet busy;
    ASSERT_EQ(busy.Connect(TcpPeer::Address, peer.Port(), {}), ConnectResult::Connected);
    engine.clock.Advance(3);
    const int resets = resetPort.ConnectionCount();
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    EXPECT_FALSE(resetPort.Accept(std::chrono::milliseconds(300)));
    EXPECT_EQ(resetPort.ConnectionCount(), resets);
    busy.Close();
    instrument.Serve(peer);
    EXPECT_TRUE(Eventually([&] {
        engine.clock.Advance(1);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_EQ(instrument.CountOf("*RST"), setups + 1);
    EXPECT_EQ(ScanText(GetDevice(index)), "101V:101 102V:102");
}

TEST_F(ScannerMultimeters, AreSetUpAnewWhenSomebodyMayHaveUsedThemDuringASuspension)
{
    Connect({SmallCard});
    KeepChannels(0, 2);
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const auto hasValue = [&] {
        engine.Run(1);
        return project->channels[0].run.current.IsValid();
    };
    EXPECT_TRUE(Eventually(hasValue));
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
    engine.Run(3);
    const int setups = instrument.CountOf("*RST");
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    EXPECT_TRUE(Eventually([&] { return hasValue() && instrument.CountOf("*RST") == setups + 1; }));
    engine.Stop(*project);
}

TEST_F(ScannerMultimeters, AnOutageCostsOthersNothing)
{
    Connect({SmallCard});
    KeepChannels(0, 2);
    Settings().cards[0].channels[1].time = 12;
    GetDevice(index).timeout = 1;
    GetDevice(index).retries = 0;
    TcpPeer resetPort;
    const platform::MovedPort movedReset(2701, resetPort.Port());
    for (const bool hangsUp : {true, false}) {
        SCOPED_TRACE(hangsUp ? "switched off" : "silent for a while, then answering everything");
        const Outage outage(engine, index, [&](bool isPresent) {
            if (isPresent && hangsUp)
                peer.Return();
            if (isPresent)
                instrument.Serve(peer);
            else
                hangsUp ? peer.Vanish() : peer.StopServing();
        });
        EXPECT_EQ(outage.lastValue, 101);
        EXPECT_GE(outage.missedScans, 5);
        EXPECT_EQ(outage.scansLostByOthers, 0);
    }
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, SwitchTheirOutputsDuringAndOutsideAMeasurement)
{
    Connect({SmallCard, RelayCard, InputOutputCard, DigitalCard}, DeviceType::KE2750);
    Settings().cards[3].portUse = 2;
    KeepChannels(0, 2);
    KeepChannels(2, 0);
    KeepChannels(3, 0);
    for (const bool measuring : {false, true}) {
        SCOPED_TRACE(measuring);
        if (measuring) {
            ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
            GetDevice(index).inUse = true;
            ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        }
        Switch(true);
        EXPECT_EQ(instrument.pattern, 14);
        EXPECT_THAT(instrument.closedRelays, ElementsAre(201, 202, 205));
        EXPECT_EQ(instrument.ports[321], 4);
        EXPECT_EQ(instrument.ports[414], 0x80);
        ASSERT_TRUE(WriteAnalogOutputByName(Name("A302"), 2.5F));
        WriteOutputs();
        EXPECT_EQ(instrument.ports[324], 2500);
        Switch(false);
        EXPECT_THAT(instrument.closedRelays, IsEmpty());
        EXPECT_EQ(instrument.ports[414], 0);
    }
    EXPECT_EQ(PollDevice(index), DEV_STATUS_DONE);
    GetDevice(index).inUse = false;
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, SwitchTheOutputsOfADigitalCardHoweverItIsSplit)
{
    Connect({SmallCard, DigitalCard});
    KeepChannels(0, 1);
    const struct {
        int portUse;
        const char* lastOutput;
        std::map<int, std::uint32_t> ports;
    } splits[] = {{2, "D208", {{214, 0x81}}},
                  {3, "D216", {{213, 0x8001}}},
                  {4, "D224", {{212, 0x01}, {213, 0x8000}}},
                  {5, "D232", {{211, 0x80000001}}}};
    for (const auto& split : splits) {
        SCOPED_TRACE(split.lastOutput);
        Settings().cards[1].portUse = split.portUse;
        KeepChannels(1, 0);
        instrument.ports.clear();
        const auto setBoth = [&](bool on) {
            for (const char* output : {"D201", split.lastOutput})
                EXPECT_TRUE(SetDigitalOutputByName(Name(output), on, true));
            SetDigitalOutputs(index);
            WriteOutputs();
        };
        setBoth(true);
        EXPECT_EQ(instrument.ports, split.ports);
        setBoth(false);
    }
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, SwitchRelaysForAlarmsOfTheirOwnAndOfOtherDevices)
{
    Connect({SmallCard, RelayCard});
    KeepChannels(0, 1);
    ScriptedDevice& other = engine.devices.AddScripted(1);
    for (const int measured : {other.Index(), index}) {
        SCOPED_TRACE(measured == index ? "inside its measurement" : "outside a measurement");
        const auto project = engine.MakeProject(measured);
        SetTestAlarm(project->channels[0], 0, ALARM_TYPE_H, "5").actions[0] =
            AddAlarmAction(project->settings.alarms, {.type = ALARM_ACTION_OUTPUT, .text = Name("R203")});
        const auto showValue = [&](float value) {
            other.SetValues({value});
            const std::scoped_lock lock(instrument.mutex);
            instrument.values[101] = value;
        };
        const auto becomes = [&](bool closed) {
            return Eventually([&] {
                engine.Run(0.25);
                const std::scoped_lock lock(instrument.mutex);
                return instrument.closedRelays.contains(203) == closed;
            });
        };
        showValue(1);
        ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
        showValue(6);
        EXPECT_TRUE(becomes(true));
        // A new setup opens all relays.
        ASSERT_TRUE(Eventually([&] {
            engine.Pass();
            return GetDevice(index).measurementHold == OutputState::None && !GetDevice(index).pollStart;
        }));
        const int setups = instrument.CountOf("*RST");
        QueryDeviceInfo(index);
        EXPECT_EQ(instrument.CountOf("*RST"), setups + 1);
        EXPECT_TRUE(becomes(true));
        showValue(1);
        EXPECT_TRUE(becomes(false));
        engine.Stop(*project);
        DropProjectDocument(*project);
    }
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, HaveTheRelaysThatTheProgramShowsWhenAMeasurementHasEnded)
{
    Connect({SmallCard, RelayCard, InputOutputCard});
    KeepChannels(0, 1);
    KeepChannels(2, 0);
    GetDevice(index).timeout = 1;
    GetDevice(index).retries = 0;
    TcpPeer resetPort;
    const platform::MovedPort movedReset(2701, resetPort.Port());
    const auto project = engine.MakeProject(index);
    SetTestAlarm(project->channels[0], 0, ALARM_TYPE_H, "5").actions[0] =
        AddAlarmAction(project->settings.alarms, {.type = ALARM_ACTION_OUTPUT, .text = Name("R203")});
    const auto becomes = [&](const std::set<int>& relays) {
        return Eventually([&] {
            engine.Run(0.25);
            RenewUnconfirmedOutputs([](const DeviceInterfaceData&) { return true; });
            const std::scoped_lock lock(instrument.mutex);
            return instrument.closedRelays == relays && GetDevice(index).measurementHold == OutputState::None;
        });
    };
    for (const bool isLost : {false, true}) {
        SCOPED_TRACE(isLost ? "the instrument was away at the stop" : "it was reset");
        ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
        for (const char* output : {"R201", "D302"})
            ASSERT_TRUE(SetDigitalOutputByName(Name(output), true));
        SetDigitalOutputs();
        ASSERT_TRUE(becomes({201, 203}));
        if (isLost)
            peer.Vanish();
        engine.Stop(*project);
        if (isLost) {
            peer.Return();
            instrument.Serve(peer);
        }
        EXPECT_TRUE(becomes({201}));
        EXPECT_EQ(instrument.ports[321], 2);
    }
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, PassTheirTestAlsoWithAnotherLineEndOrModel)
{
    Connect({SmallCard}, DeviceType::KE2700, Link::Serial);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(LastDeviceError(), "");
    instrument.identification = "KEITHLEY,MODEL 2750";
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(LastDeviceError(), "Device sent wrong identification!");
    GetDevice(index).timeout = 0.3;
    line->Serve([](const QByteArray& command) { return command.startsWith("*IDN?") ? "KEITHLEY,MODEL 2700\r" : ""; });
    ClearLastDeviceError();
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(LastDeviceError(), "");
}

TEST_F(ScannerMultimeters, TheirBufferBecomesAProjectAndIsThenCleared)
{
    Connect({SmallCard}, DeviceType::KE2700);
    const auto fill = [this](int scans) {
        instrument.buffer.clear();
        for (int scan = 0; scan < scans; ++scan) {
            for (const char* reading :
                 {"+2.15E+01VDC;12:34:0%1.78,26-Dec-2026;101", "+9.9E+37OHM;12:34:0%1.90,26-Dec-2026;102"})
                instrument.buffer += QString(reading).arg(scan).toLatin1();
        }
    };
    const auto download = [this](std::deque<RequestResult> answers) {
        user.answers = std::move(answers);
        user.files = {{TestPath("Buffer.pro")}};
        DeviceCommandBlock block(DEV_CMD_DOWNLOAD, index);
        ProcessDeviceCommand(nullptr, block);
        return block.text;
    };
    const auto blocks = [] {
        return DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath("Buffer.dat"))).blocks;
    };

    fill(3);
    EXPECT_EQ(download({REQ_YES, REQ_CONFIRMED}), TestPath("Buffer.pro")) << user.shown.join('\n').toStdString();
    ASSERT_EQ(blocks().size(), 3);
    EXPECT_EQ(blocks()[0].values[0], (DecodedValue{0, 21.5}));
    EXPECT_EQ(blocks()[0].values[1]->status, static_cast<int>(ValueStatus::Error));
    EXPECT_DOUBLE_EQ(blocks()[1].time - blocks()[0].time, 1);
    EXPECT_TRUE(Eventually([&] { return instrument.CountOf("TRACe:FEED:CONTrol NEXT") == 1; }));
    EXPECT_THAT(instrument.buffer, IsEmpty());

    // One that breaks off keeps its scans, and the instrument its readings.
    fill(4);
    instrument.bufferStops = 4;
    GetDevice(index).timeout = 0.3;
    EXPECT_NE(download({REQ_YES, REQ_YES, REQ_CONFIRMED}), "");
    EXPECT_EQ(blocks().size(), 2);
    EXPECT_EQ(instrument.buffer.size(), 8);
    EXPECT_THAT(instrument.TakeRefused(), IsEmpty());
}

TEST_F(ScannerMultimeters, WithoutStoredSettingsKeepTheirInterface)
{
    index = engine.devices.Add(DeviceType::KE2750, 1);
    WireToTcp(index, peer);
    GetDevice(index).driverSettings.reset();
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    EXPECT_EQ(GetDevice(index).interfaceType, InterfaceType::ETHERNET);
    EXPECT_EQ(GetDevice(index).channels, 22);
    EXPECT_EQ(Settings().type, DeviceType::KE2750);
}

TEST(KE2700Settings, TheirLinesKeepTheirForm)
{
    KE2700SetupInfo settings(DeviceType::KE2750);
    settings.cards.fill({});
    settings.triggerDelay = 0.5;
    settings.options = KEOption::EmulatingDAQ;
    const QByteArray empty = "0,0,1,0,0,0,0,0\r\n0,0,0,0,0,0,0,0\r\n";
    const QByteArray windows = QByteArray("0.100000,0,0\r\n").repeated(7);
    EXPECT_EQ(FormatLocalLines(settings), "5,0,0.500000,2,7,0,0,0,0\r\n" + empty.repeated(5) + windows);
    settings.cards[1].type = RelayCard;
    settings.cards[4] = settings.Family().MakeCard(4, SmallCard);
    settings.cards[4].channels[0] = {
        .number = 501, .function = 4, .range = 9, .time = 13, .averaging = 100, .dryCircuit = true};
    const QByteArray lines = FormatLocalLines(settings);
    EXPECT_TRUE(lines.contains("\r\n501,1,4,9,13,2,100,0,0,0,0\r\n"));
    KE2700SetupInfo copy(DeviceType::KE2750);
    LocalLinesReader reader(lines);
    copy.Read(reader);
    EXPECT_EQ(copy.cards, settings.cards);
    EXPECT_EQ(FormatLocalLines(copy), lines);
}
