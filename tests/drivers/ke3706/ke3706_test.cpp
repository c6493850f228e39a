#include "drivers/ke3706/ke3706_driver.h"

#include "drivers/ke3706/ke3706_setup.h"
#include "drivers/kit/device_jobs.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/ke3706_instrument.h"
#include "support/outage.h"
#include "support/scripted_prompts.h"
#include "support/test_project.h"

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int Skip = 0;
constexpr int DcVolt = 1;
constexpr int TwoWire = 3;
constexpr int FourWire = 4;
constexpr int Rtd3 = 5;
constexpr int Thermocouple = 7;
constexpr int Frequency = 8;
constexpr int AcCurrent = 2;

/// Its first channels have these functions, and the others are skipped.
KE3700SetupInfo MakeSettings(const std::vector<int>& functions)
{
    KE3700SetupInfo settings;
    for (std::size_t channel = 0; channel < settings.cards[0].channels.size(); ++channel)
        settings.cards[0].channels[channel].function = channel < functions.size() ? functions[channel] : Skip;
    return settings;
}

QByteArrayList ScanListOf(const KE3700SetupInfo& settings)
{
    QByteArrayList lines = MakeKE3700ScanCommands(settings);
    lines.removeIf([](const QByteArray& line) { return !line.startsWith("scan."); });
    return lines;
}

TEST(KE3706Scan, JoinsNeighboursThatMeasureAlike)
{
    EXPECT_THAT(MakeKE3700ScanCommands(MakeSettings(std::vector(10, DcVolt))),
                ElementsAre("dmm.func = \"dcvolts\"", "dmm.autorange = 1", "dmm.nplc=1", "dmm.configure.set(\"zelk0\")",
                            "scan.create(\"1001:1010\",\"zelk0\")"));
    EXPECT_THAT(ScanListOf(MakeSettings({DcVolt, DcVolt, DcVolt, Skip, DcVolt})),
                ElementsAre("scan.create(\"1001:1003\",\"zelk0\")", "scan.add(\"1005\",\"zelk0\")"));
    EXPECT_THAT(
        ScanListOf(MakeSettings({DcVolt, TwoWire, DcVolt})),
        ElementsAre("scan.create(\"1001\",\"zelk0\")", "scan.add(\"1002\",\"zelk1\")", "scan.add(\"1003\",\"zelk0\")"));
    KE3700SetupInfo twoCards;
    twoCards.cards[1] = KE3706Family().MakeCard(1, 1);
    EXPECT_THAT(ScanListOf(twoCards),
                ElementsAre("scan.create(\"1001:1060\",\"zelk0\")", "scan.add(\"2001:2060\",\"zelk0\")"));
}

TEST(KE3706Scan, SendsWhatTheChannelDialogShows)
{
    KE3700SetupInfo settings = MakeSettings({Rtd3, Rtd3, Frequency, FourWire});
    settings.temperatureUnit = 1;
    settings.userRtds[2] = {0.004, 0.2, 1.25, 50};
    std::vector<CardChannel>& channels = settings.cards[0].channels;
    for (int channel = 0; channel < 2; ++channel) {
        channels[channel].range = 7;
        channels[channel].delay = 0.5f;
    }
    channels[2].range = 8;
    channels[2].time = 5;
    channels[3].range = 1;
    channels[3].dryCircuit = true;
    settings.cards[1] = KE3706Family().MakeCard(1, 2);
    for (CardChannel& channel : settings.cards[1].channels)
        channel.function = channel.number == 2042 ? AcCurrent : Skip;
    settings.cards[1].channels.back().range = 2;
    settings.cards[1].channels.back().time = 1;
    EXPECT_THAT(MakeKE3700ScanCommands(settings),
                ElementsAre("dmm.func = \"temperature\"", "dmm.transducer = 3", "dmm.threertd = 5", "dmm.nplc=1",
                            "dmm.units = 4", "dmm.rtdalpha = 0.004", "dmm.rtdbeta  = 0.2", "dmm.rtddelta = 1.25",
                            "dmm.rtdzero  = 50", "dmm.configure.set(\"zelk0\")", "channel.setdelay(\"1001,1002\",0.5)",
                            "dmm.func = \"frequency\"", "dmm.threshold = 300", "dmm.aperture = 0.25",
                            "dmm.configure.set(\"zelk1\")", "dmm.func = \"fourwireohms\"", "dmm.autorange = 0",
                            "dmm.range=1", "dmm.nplc=1", "dmm.offsetcompensation = 0", "dmm.drycircuit = 1",
                            "dmm.configure.set(\"zelk2\")", "dmm.func = \"accurrent\"", "dmm.autorange = 0",
                            "dmm.range=0.01", "dmm.nplc=0.005", "dmm.configure.set(\"zelk3\")",
                            "scan.create(\"1001:1002\",\"zelk0\")", "scan.add(\"1003\",\"zelk1\")",
                            "scan.add(\"1004\",\"zelk2\")", "scan.add(\"2042\",\"zelk3\")"));
}

class KE3706 : public testing::Test {
protected:
    ~KE3706() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    KE3700SetupInfo& Settings() const { return KE3700Driver::SettingsOf(GetDevice(index)); }

    /// The instrument's cards, with these functions of the first channels.
    void Equip(const std::vector<int>& functions)
    {
        KE3700SetupInfo settings;
        settings.cards[0] = KE3706Family().MakeCard(0, 2);
        settings.cards[1] = KE3706Family().MakeCard(1, 6);
        for (std::size_t channel = 0; channel < settings.cards[0].channels.size(); ++channel)
            settings.cards[0].channels[channel].function = channel < functions.size() ? functions[channel] : Skip;
        Settings() = settings;
        Recount();
    }

    void Recount() const
    {
        GetDevice(index).channels = static_cast<int>(Settings().ChannelNames().size());
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        GetDevice(index).deviceInfoRead = false;
    }

    DeviceScanValue ValueOf(int channel) const { return GetScanValue(GetScanRecord(GetDevice(index), 0), channel); }

    TestEngine engine;
    ScriptedPrompts user;
    KE3706Instrument instrument;
    const platform::MovedPort moved{5025, instrument.peer.Port()};
    const int index = WireToTcp(engine.devices.Add(DeviceType::KE3706), instrument.peer);
};

TEST_F(KE3706, KeepsItsSettingsAndCompletesOlderOnes)
{
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
    EXPECT_EQ(GetDevice(index).channels, 60);
    Settings().extraTime = 1.5f;
    Settings().cards[2] = KE3706Family().MakeCard(2, 2);
    Settings().cards[2].counter = {1, 1, 0, 2};
    Settings().cards[2].portUse = 4;
    Settings().cards[2].channels[3] = {
        .number = 3004, .function = FourWire, .range = 2, .time = 4, .dryCircuit = true, .delay = 0.25f};
    Settings().userRtds[9].alpha = 0.0039123456;
    const QByteArray section = FormatDeviceLocalConfig(index);
    EXPECT_THAT(section.split('\n'),
                testing::AllOf(Contains("6,0,1.500000,0,10,0,0,0\r"), Contains("2,42,1,4,0,0,0,0\r"),
                               Contains("1,1,0,2,0,0,0,0\r"), Contains("3004,1,4,2,4,2,0.250000,0,0,0,0\r"),
                               Contains("0.0039123456,0.110000,1.500000,100.000000\r")));
    ReadDeviceLocalConfig(index, section.mid(section.indexOf('\n') + 1));
    EXPECT_EQ(FormatDeviceLocalConfig(index), section);
    EXPECT_EQ(GetDevice(index).channels, 60 + 42 + 1 + 8);

    QByteArray older = "1,0,0,0,0\r\n2,40,1,0\r\n0,0,0,0\r\n1001,1,2,0,8,0,0\r\n";
    for (int channel = 1002; channel <= 1040; ++channel)
        older += QByteArray::number(channel) + ",1,1,0,8,0,0\r\n";
    ReadDeviceLocalConfig(index, older);
    const std::vector<CardChannel>& channels = Settings().cards[0].channels;
    ASSERT_EQ(channels.size(), 42);
    EXPECT_EQ(channels[0].time, 2);
    EXPECT_FALSE(channels[39].isCurrentInput);
    EXPECT_TRUE(channels[40].isCurrentInput);
    EXPECT_EQ(channels[41].number, 1042);
}

TEST_F(KE3706, DeliversReadingsTotalizersAndDigitalLines)
{
    Equip({DcVolt, Skip, Thermocouple, DcVolt});
    Settings().temperatureUnit = 1;
    Settings().cards[0].counter = {.enabled = 1, .width = 1};
    Settings().cards[0].portUse = 2;
    Recount();
    instrument.values = {{1001, 9.9e37f}, {1003, 8.5861e-33f}, {1004, -2.5f}}; // The second is 0A0D0A0D in bytes.
    instrument.counter = 0x01000007;
    instrument.digitalInputs = 0x00820003;
    instrument.inSingleBytes = true;
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    const std::vector<DeviceChannelInfo>& table = GetDevice(index).channelInfo;
    ASSERT_EQ(table.size(), 42 + 1 + 24);
    EXPECT_EQ(table[0].unit + table[1].unit + table[2].unit, "VSKIP°F");
    EXPECT_EQ(table[42].name + table[43].name, "125D101");
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);

    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValueOf(0).status, ValueStatus::Error);
    EXPECT_EQ(ValueOf(1).status, ValueStatus::NoData);
    EXPECT_EQ(ValueOf(2).status, ValueStatus::Valid);
    EXPECT_FLOAT_EQ(ValueOf(2).value, 8.5861e-33f);
    EXPECT_EQ(ValueOf(3).value, -2.5f);
    EXPECT_EQ(ValueOf(42).value, 7) << "a counter of 24 bits";
    EXPECT_EQ(ValueOf(43).value + ValueOf(44).value, 2);
    EXPECT_EQ(ValueOf(45).value, 0);
    EXPECT_EQ(ValueOf(43 + 17).value, 1);
    EXPECT_EQ(ValueOf(43 + 23).value, 1);

    // A totalizer that falls silent costs only its own value.
    instrument.answersCounter = false;
    GetDevice(index).timeout = 30;
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValueOf(3).value, -2.5f);
    EXPECT_EQ(ValueOf(42).status, ValueStatus::NoData);
    EXPECT_EQ(ValueOf(43).status, ValueStatus::Valid);
    EXPECT_THAT(instrument.TakeState().refused, IsEmpty());
}

TEST_F(KE3706, RefusesOtherCardsAndNoChannels)
{
    Equip({});
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONFIG_PROBLEM);
    EXPECT_THAT(user.shown, ElementsAre("No channels available!\nKE3706 - 1"));
    Equip({DcVolt});
    instrument.cards[3] = 3720;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONFIG_DIFFERS);
    EXPECT_EQ(instrument.TakeState().resets, 0);
}

TEST_F(KE3706, RecognisesAnInstrumentThatEndsItsLinesWithCr)
{
    Equip({DcVolt, DcVolt});
    instrument.lineEnd = "\r";
    GetDevice(index).timeout = 0.3;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValueOf(1).value, 1002);
}

TEST_F(KE3706, IsSetUpAnewAfterAnOutageThatCostsOthersNothing)
{
    Equip({DcVolt, DcVolt});
    GetDevice(index).timeout = 1;
    GetDevice(index).retries = 0;
    const Outage outage(engine, index, [this](bool isPresent) {
        if (!isPresent)
            return instrument.peer.Vanish();
        instrument.peer.Return();
        instrument.Serve();
    });
    EXPECT_EQ(outage.lastValue, 1001);
    EXPECT_GE(outage.missedScans, 5);
    EXPECT_EQ(outage.scansLostByOthers, 0);
    const KE3706Instrument::State state = instrument.TakeState();
    EXPECT_EQ(state.resets, 2);
    EXPECT_THAT(state.refused, IsEmpty());
}

TEST_F(KE3706, ChannelsChangedDuringAMeasurementKeepTheirOwnValues)
{
    Equip({DcVolt, Skip, DcVolt});
    GetDevice(index).timeout = 0.3;
    GetDevice(index).retries = 0;
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    DeviceCommandBlock script(DEV_CMD_DEVICE_CONFIGURATION, index);
    script.text = "1002,1,0,8\n1003,0,0,8";
    ProcessDeviceCommand(nullptr, script);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValueOf(2).value, 1003) << "the instrument does not know yet";

    instrument.peer.Vanish();
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    instrument.peer.Return();
    instrument.Serve();
    ASSERT_TRUE(Eventually([this] {
        engine.clock.Advance(5);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_EQ(ValueOf(1).value, 1002);
    EXPECT_EQ(ValueOf(2).status, ValueStatus::NoData);
}

TEST_F(KE3706, SwitchesLinesAndRelays)
{
    Equip({DcVolt});
    instrument.cards[3] = 3740;
    Settings().cards[2] = KE3706Family().MakeCard(2, 6);
    InitDeviceIoLists();
    const auto switchOutputs = [this](const QStringList& names, bool on) {
        for (const QString& name : names)
            EXPECT_TRUE(SetDigitalOutputByName("KE3706 - 1: " + name, on, true)) << name.toStdString();
        SetDigitalOutputs(index);
        DeviceStatus status = DEV_STATUS_NOT_AVAILABLE;
        EXPECT_TRUE(Eventually(
            [&] { return (status = SendDeviceCommand(DEV_CMD_WRITE_OUTPUTS, index)) != DEV_STATUS_NOT_AVAILABLE; }));
        EXPECT_EQ(status, DEV_STATUS_CONTINUE);
        QByteArrayList log = instrument.TakeState().log;
        log.removeAll("*IDN?");
        return log;
    };
    EXPECT_THAT(switchOutputs({"DO3", "DO14"}, true), ElementsAre("digio.writeport(8196)"));
    EXPECT_THAT(switchOutputs({"DO14", "DO5"}, false), ElementsAre("digio.writeport(4)"));
    EXPECT_THAT(switchOutputs({"R2001", "R2002", "R2003", "R2010"}, true),
                ElementsAre("channel.close(\"2001:2003,2010\")"));
    QStringList scattered;
    for (int relay = 1; relay < 32; relay += 2)
        scattered << Format("R2%03d", relay) << Format("R3%03d", relay);
    EXPECT_EQ(switchOutputs(scattered, true).size(), 2) << "a command has room for some 20 relays";
    EXPECT_EQ(instrument.TakeState().closedRelays.size(), 32 + 2);
    EXPECT_THAT(instrument.TakeState().refused, IsEmpty());
}

TEST_F(KE3706, AnAlarmSwitchesALineInsideAndOutsideAMeasurement)
{
    Equip({DcVolt});
    InitDeviceIoLists();
    ScriptedDevice& other = engine.devices.AddScripted(1);
    other.SetValues({1001});
    for (const int source : {other.Index(), index}) {
        SCOPED_TRACE(source);
        const auto project = engine.MakeProject(source, QString("Plant%1").arg(source));
        AlarmActionInfo action;
        action.type = ALARM_ACTION_OUTPUT;
        action.text = "KE3706 - 1: DO2";
        SetTestAlarm(project->channels[0], 0, ALARM_TYPE_H, "1000").actions[0] =
            AddAlarmAction(project->settings.alarms, action);
        ASSERT_EQ(engine.Start(*project), StartResult::Started);
        const auto isPort = [this](int port) {
            return Eventually([&] {
                engine.Run(0.25);
                return instrument.TakeState().port == port;
            });
        };
        EXPECT_TRUE(isPort(2));
        other.SetValues({0});
        instrument.SetValue(1001, 0);
        EXPECT_TRUE(isPort(0));
        engine.Stop(*project);
        instrument.SetValue(1001, 1001);
    }
}

TEST_F(KE3706, ARelayStaysClosedWhenItsChannelsAreSetUpDuringAMeasurement)
{
    Equip({DcVolt});
    InitDeviceIoLists();
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    const auto isClosed = [&] {
        return Eventually([&] {
            engine.Run(1);
            return instrument.TakeState().closedRelays.contains(2001);
        });
    };
    ASSERT_TRUE(SetDigitalOutputByName("KE3706 - 1: R2001", true));
    SetDigitalOutputs();
    EXPECT_TRUE(isClosed());
    // Without a measurement thread nothing else lets a scan end before the dialogue.
    ASSERT_TRUE(Eventually([&] {
        engine.Run(0.01, 0.01);
        return !GetDevice(index).pollStart;
    }));
    const int resets = instrument.TakeState().resets;
    DeviceCommandBlock script(DEV_CMD_DEVICE_CONFIGURATION, index);
    script.text = "1002,1,0,8";
    script.parameter = 1;
    ProcessDeviceCommand(nullptr, script);
    EXPECT_GT(instrument.TakeState().resets, resets);
    EXPECT_TRUE(isClosed());
    engine.Stop(*project);
}

} // namespace
