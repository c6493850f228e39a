#include "drivers/hp34970/hp34970_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/data_file_decoder.h"
#include "support/range_change.h"
#include "support/scan_texts.h"
#include "support/scpi_instrument.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::IsEmpty;

namespace {

constexpr int VoltageCard = 1;

class SwitchUnits : public testing::Test {
protected:
    ~SwitchUnits() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Connect(DeviceType type = DeviceType::Model34970A)
    {
        index = WireToTcp(engine.devices.Add(type, 1), peer);
        Settings() = HPDeviceSettings(type);
        unit.cards = {{1, "34901A"}, {3, "34907A"}};
        SetCard(0, VoltageCard);
        SetCard(2, MultifunctionCard);
        unit.Serve(peer);
    }

    void SetCard(int slot, int type)
    {
        Settings().cards[slot] = Settings().Family().MakeCard(slot, type);
        UpdateInputs();
    }

    void UpdateInputs()
    {
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        GetDevice(index).channels = static_cast<int>(GetDevice(index).channelNames.size());
    }

    void KeepChannels(int count)
    {
        Settings().cards[0].channels.resize(count);
        UpdateInputs();
    }

    DeviceStatus Prepare()
    {
        const DeviceStatus status = SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        return status == DEV_STATUS_CONTINUE ? SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index) : status;
    }

    DeviceCommandBlock Download()
    {
        DeviceCommandBlock block(DEV_CMD_DOWNLOAD, index);
        ProcessDeviceCommand(nullptr, block);
        return block;
    }

    HPDeviceSettings& Settings() { return HP34970Driver::SettingsOf(GetDevice(index)); }
    CardChannel& Channel(int position) { return Settings().cards[0].channels[position]; }

    ScriptedPrompts user;
    TestEngine engine;
    SwitchUnit unit;
    TcpPeer peer;
    const platform::MovedPort moved{5025, peer.Port()};
    int index = 0;
};

} // namespace

TEST_F(SwitchUnits, MeasureWhatTheyWereSetUpForAndTheMultifunctionCards)
{
    Connect();
    const CardFamily& family = Settings().Family();
    for (int function = 1; function < std::ssize(family.voltageFunctions); ++function) {
        CardChannel& channel = Channel(function - 1);
        channel.function = function;
        channel.range = 1;
        family.LimitIndexes(channel);
    }
    Channel(10).function = 0;
    Channel(21).function = 2;
    family.LimitIndexes(Channel(21));
    unit.values = {{102, 9.9e37}, {103, -9.9e37}, {101, -1.5}};
    unit.inSingleBytes = true;
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE) << user.shown.join('\n').toStdString();
    EXPECT_THAT(unit.TakeRefused(), IsEmpty());
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(
        ScanText(GetDevice(index)),
        "101VDC:-1.5 102VAC:(1) 103OHM:(1) 104OHM:104 105C:105 106C:106 107C:107 108HZ:108 "
        "109C:109 110VDC:110 111SKIP:(1) 112VDC:112 113VDC:113 114VDC:114 115VDC:115 116VDC:116 117VDC:117 118VDC:118 "
        "119VDC:119 120VDC:120 121ADC:121 122AAC:122 "
        "301:5 302:5 303:1234");
    EXPECT_THAT(unit.TakeRefused(), IsEmpty());
}

TEST(HPDeviceSettings, TheirLinesKeepTheirForm)
{
    const QByteArray empty = "0,0,1,0,0,0,0,0\r\n0,0,0,0,0,0,0,0\r\n";
    const QByteArray floats = QByteArray("0.100000,0,0\n").repeated(7);
    HPDeviceSettings settings(DeviceType::DAQ970A);
    EXPECT_EQ(FormatLocalLines(settings), "8,0,0.000000,0,7,0,0,0,0\r\n" + empty.repeated(8) + floats);
    settings.cards[1] = settings.Family().MakeCard(1, 3);
    settings.additionalCommands = {"DISP OFF", "*CLS"};
    const QByteArray lines = FormatLocalLines(settings);
    EXPECT_TRUE(lines.contains("\r\n220,1,1,0,6,0,0,0,0,0,0\r\n")) << lines.toStdString();
    EXPECT_TRUE(lines.endsWith("DISP OFF\n*CLS\n"));
    HPDeviceSettings copy(DeviceType::DAQ970A);
    LocalLinesReader reader(lines);
    copy.Read(reader);
    EXPECT_EQ(FormatLocalLines(copy), lines);
}

TEST_F(SwitchUnits, NameTheInputsOfALargeFrameWithFourDigits)
{
    Connect(DeviceType::Model34980A);
    KeepChannels(2);
    EXPECT_EQ(GetDevice(index).channelNames.first(2).join(' '), "1001 1002");
    EXPECT_EQ(GetDevice(index).channelNames.last(), "3003");
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(GetDevice(index)), "1001VDC:101 1002VDC:102 3001:5 3002:5 3003:1234");
}

TEST_F(SwitchUnits, DoNotStartWithoutAConfirmedSetupOrWithoutChannels)
{
    Connect();
    KeepChannels(0);
    EXPECT_EQ(Prepare(), DEV_STATUS_CONFIG_PROBLEM);
    SetCard(0, VoltageCard);
    unit.unanswered = {"STAT:QUES?"};
    GetDevice(index).timeout = ShortTimeout;
    EXPECT_EQ(Prepare(), DEV_STATUS_ERROR);
}

TEST_F(SwitchUnits, AreMeasuredAgainWhenTheyComeBack)
{
    Connect();
    KeepChannels(1);
    ASSERT_EQ(Prepare(), DEV_STATUS_CONTINUE);
    GetDevice(index).timeout = 1;
    // A converter may still hold an empty line and the late answer of a port.
    peer.greeting = "\n+0\n";
    for (const char* change : {"", "*RST", "SENS:FUNC \"VOLT:AC\",(@101)"}) {
        SCOPED_TRACE(change);
        const bool hasLostItsSetup = *change != 0;
        const int setups = unit.CountOf("*RST");
        peer.Vanish();
        EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
        if (hasLostItsSetup)
            unit.Respond(change);
        peer.Return();
        unit.Serve(peer);
        EXPECT_TRUE(Eventually([&] {
            engine.clock.Advance(1);
            return PollDevice(index) == DEV_STATUS_DONE;
        }));
        EXPECT_EQ(ScanText(GetDevice(index)), "101VDC:101 301:5 302:5 303:1234");
        EXPECT_EQ(unit.CountOf("*RST"), setups + (hasLostItsSetup ? 1 : 0) + (change == QByteArray("*RST")));
    }
}

TEST_F(SwitchUnits, AreSetUpAgainWhenSomebodyChoosesAnotherThermocouple)
{
    constexpr int ThermocoupleFunction = 7;
    Connect();
    Channel(0).function = ThermocoupleFunction;
    KeepChannels(2);
    const RangeChange change(engine, index, [this] { unit.Respond("SENS:TEMP:TRAN:TC:TYPE J,(@101)"); });
    EXPECT_EQ(std::pair(change.lostValues, change.valuesBehindCheck), std::pair(0, 0));
    EXPECT_EQ(change.lastValue, 101);
    EXPECT_EQ(unit.CountOf("*RST"), 2);
    EXPECT_THAT(unit.TakeRefused(), IsEmpty());
}

TEST_F(SwitchUnits, GoOnWhenTheyChooseAnotherRangeByThemselves)
{
    Connect();
    KeepChannels(2);
    const RangeChange change(engine, index, [this] {
        const std::scoped_lock lock(unit.mutex);
        unit.voltageRange = "+1.0E-01";
    });
    EXPECT_EQ(change.lostValues, 0);
    EXPECT_EQ(change.valuesBehindCheck, RangeChange::LongestCheckPause);
}

TEST_F(SwitchUnits, TheirMemoryBecomesAProjectWithItsOwnTimes)
{
    Connect();
    const auto store = [this](const QList<double>& seconds) {
        QByteArrayList readings;
        for (const double second : seconds) {
            for (const char* reading : {"+2.15E+01 C,2026,3,29,11,59,%1,101", "+9.9E+37 VDC,2026,3,29,11,59,%1,102"})
                readings += QString(reading).arg(second).toLatin1();
        }
        unit.memory = readings.join(',');
        unit.memoryPoints = static_cast<int>(readings.size());
    };
    const auto decode = [] { return DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath("Memory.dat"))); };

    unit.memoryPoints = 0;
    Download();
    EXPECT_THAT(user.shown, testing::Contains("No data available!"));

    store({0.25, 0.5, 0.75});
    user.answers = {REQ_YES};
    user.files = {{TestPath("Memory.pro")}};
    EXPECT_EQ(Download().text, TestPath("Memory.pro")) << user.shown.join('\n').toStdString();
    DecodedFile file = decode();
    ASSERT_EQ(file.blocks.size(), 3) << file.fault;
    EXPECT_EQ(file.blocks[0].values[0], (DecodedValue{0, 21.5}));
    EXPECT_EQ(file.blocks[0].values[1]->status, static_cast<int>(ValueStatus::Error));
    EXPECT_DOUBLE_EQ(file.blocks[2].time - file.blocks[0].time, 0.5);

    // One that is cancelled leaves that project as it is; one that breaks off keeps the whole scans.
    store({1, 2, 3, 4});
    user.answers = {REQ_YES, REQ_YES};
    user.files = {{TestPath("Memory.pro")}};
    user.cancelAtPercent = 0;
    EXPECT_EQ(Download().text, "");
    EXPECT_EQ(decode().blocks.size(), 3);
    user.cancelAtPercent.reset();
    unit.memory.chop(40);
    user.answers = {REQ_YES, REQ_YES};
    user.files = {{TestPath("Memory.pro")}};
    EXPECT_NE(Download().text, "");
    EXPECT_EQ(decode().blocks.size(), 3);

    // A full one has lost the first reading of its oldest scan.
    store({1, 2, 3});
    unit.memory.remove(0, unit.memory.indexOf(",101,") + 5);
    user.answers = {REQ_YES, REQ_YES};
    user.files = {{TestPath("Memory.pro")}};
    EXPECT_NE(Download().text, "");
    file = decode();
    ASSERT_EQ(file.blocks.size(), 2);
    EXPECT_EQ(file.blocks[0].values[0], (DecodedValue{0, 21.5}));
    EXPECT_THAT(unit.TakeRefused(), IsEmpty());
}
