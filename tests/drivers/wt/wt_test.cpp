#include "app/engine/engine_services.h"
#include "common/time/clock.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/wt/wt_driver.h"
#include "drivers/wt/wt_items.h"
#include "drivers/wt/wt_values.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/usbtmc_device.h"
#include "platform/library.h"
#include "power_meter.h"
#include "support/data_file_decoder.h"
#include "support/range_change.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>
#include <termios.h>

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// "12.5 (4)" stands for a value, and for one with that status.
QString ValuesOf(DeviceInterfaceData& device, int first, int count)
{
    QStringList texts;
    for (int channel = first; channel < first + count; ++channel) {
        const DeviceScanValue value = GetScanValue(GetScanRecord(device, 0), channel);
        texts += value.status == ValueStatus::Valid ? QString::number(value.value)
                                                    : Format("(%d)", static_cast<int>(value.status));
    }
    return texts.join(' ');
}

class PowerMeters : public testing::Test {
protected:
    PowerMeters() { UseTestFolderForProgram(); }
    ~PowerMeters() override
    {
        if (index >= 0)
            SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    }

    void Add(DeviceType type)
    {
        index = engine.devices.Add(type, 1);
        device().timeout = LongTimeout;
        device().retries = 0;
    }

    void Prepare()
    {
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    /// The program reaches a WT500 over VXI-11.
    void AddNetworkMeter()
    {
        Add(DeviceType::WT500);
        device().interfaceType = InterfaceType::ETHERNET;
        device().netAddress = TcpPeer::Address;
    }

    void Scan(const CProject& project, int count)
    {
        for (const int wanted = project.run.scanCount + count; project.run.scanCount < wanted;) {
            engine.Run(0.05, 0.05);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }

    /// Of a measurement during which the connection is lost, and something is done to the instrument.
    template <class Lose, class Return>
    DecodedFile RecordWithOutage(const Lose& lose, const Return& comeBack)
    {
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        const auto project = engine.MakeProject(index);
        EXPECT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
        Scan(*project, 5);
        lose();
        Scan(*project, 20);
        comeBack();
        Scan(*project, 30);
        engine.Stop(*project);
        DecodedFile file =
            DataFileDecoder({.channels = project->channels.Count()}).Decode(ReadTestFile(project->files.dataFile));
        EXPECT_EQ(file.fault, "");
        EXPECT_GT(file.blocks.size(), 40u);
        return file;
    }

    DeviceInterfaceData& device() const { return GetDevice(index); }
    WTSettings& Settings() const { return WTDriver::SettingsOf(GetDevice(index)); }

    ScriptedPrompts user;
    TestEngine engine;
    PowerMeter meter;
    int index = -1;
};

TEST_F(PowerMeters, DeliverTheirItemsAndHarmonicsOverVxi11)
{
    Vxi11Server server([this](const QByteArray& message) { return meter.Answer(message); });
    for (const bool headers : {true, false}) {
        SCOPED_TRACE(headers);
        meter.sendsHeaders = headers;
        AddNetworkMeter();
        Settings().harmonics = true;
        Settings().harmonicOrder = 3;
        Prepare();
        EXPECT_EQ(device().channels, 255 + 64 * 5);
        EXPECT_THAT(device().channelNames.mid(253, 6), ElementsAre("254", "255", "H1", "H1_DC", "H1_1", "H1_2"));
        EXPECT_EQ(device().channelInfo[0].unit + device().channelInfo[1].unit + device().channelInfo[2].unit, "VSKIPA");
        for (int poll = 0; poll < 3; ++poll) {
            ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
            EXPECT_EQ(ValuesOf(device(), 0, 5), "230.5 (4) 1.25 (1) (4)");
            EXPECT_EQ(ValuesOf(device(), 255, 16), "1 1.1 1.2 1.3 1.4 (4) (4) (4) (4) (4) 3 3.1 3.2 3.3 3.4 (4)");
        }
        // Somebody changes the number of orders at the instrument.
        meter.Answer(":NUMERIC:LIST:ORDER 4");
        ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        EXPECT_EQ(ValuesOf(device(), 0, 1) + ValuesOf(device(), 255, 2), "230.5(4) (4)");
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        EXPECT_THAT(meter.TakeReceived(), Contains("COMMUNICATE:LOCKOUT OFF"));
    }
    EXPECT_THAT(meter.unknown, IsEmpty());
    EXPECT_TRUE(Eventually([&] { return server.OpenLinks() == 0; }));
}

TEST_F(PowerMeters, LogInToAFramedConnectionAndMeasure)
{
    FramedMeter framed(meter);
    Add(DeviceType::WT3000);
    WireToTcp(index, framed.peer);
    const platform::MovedPort moved(10001, framed.peer.Port());
    device().timeout = 0.3;
    Settings().password = "wrong";
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_ERROR);
    EXPECT_EQ(LastDeviceError(), "Invalid login or password!");
    device().timeout = LongTimeout;
    Settings().password = "secret";
    Prepare();
    EXPECT_TRUE(framed.loggedIn);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(device(), 0, 5), "230.5 (4) 1.25 (1) (4)");
    EXPECT_THAT(meter.unknown, IsEmpty());
}

TEST_F(PowerMeters, ALittleEndianOneMeasuresOverPlainTcpWithoutALogin)
{
    meter.identification = "YOKOGAWA,WT5000,91K,F3";
    meter.littleEndian = true;
    TcpPeer peer;
    peer.Serve([this](const QByteArray& line) { return meter.Answer(line); });
    const platform::MovedPort moved(10002, peer.Port());
    Add(DeviceType::WT5000);
    WireToTcp(index, peer);
    device().timeout = 0.5;
    Prepare();
    SetDeviceTimeout(index, LongTimeout);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(device(), 0, 5), "230.5 (4) 1.25 (1) (4)");
    EXPECT_THAT(meter.unknown, IsEmpty());
    EXPECT_EQ(LastDeviceError(), "");
    meter.identification = "YOKOGAWA,760203";
    SetDeviceTimeout(index, 0.5);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(LastDeviceError(), "Device sent wrong identification!");
}

/// The system's list of instruments and the instrument itself are played by files and a terminal.
TEST_F(PowerMeters, AreFoundOnUsbByTheirSerialNumber)
{
    PtyPeer line;
    line.Serve([this](const QByteArray& message) { return meter.Answer(message); }, "");
    // A read is to end with the message, as it does with an instrument.
    termios mode{};
    tcgetattr(line.Descriptor(), &mode);
    mode.c_cc[VMIN] = 255;
    mode.c_cc[VTIME] = 1;
    tcsetattr(line.Descriptor(), TCSANOW, &mode);
    platform::TheUsbTmcFolders() = {TestPath("entries"), TestPath("devices")};
    QDir().mkpath(TestPath("entries/usbtmc0/device"));
    QDir().mkpath(TestPath("entries/usbtmc3/device"));
    QDir().mkpath(TestPath("devices"));
    WriteTestFile(TestPath("entries/usbtmc0/serial"), "91K000001\n");
    WriteTestFile(TestPath("entries/usbtmc3/serial"), "91K225898\n");
    QFile::link(line.Path(), TestPath("devices/usbtmc3"));

    Add(DeviceType::WT500);
    device().interfaceType = InterfaceType::USB;
    Settings().usbId = "91k7";
    // A terminal runs messages together unless each is answered.
    Settings().remoteLockout = false;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_ERROR);
    Settings().usbId = "91k225898";
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    // The list of all items is too long for a terminal.
    device().channels = 2;
    device().channelInfo.resize(2);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    // The terminal takes its time, which the test's clock would run through.
    device().pollStep = 0;
    EXPECT_TRUE(Eventually([this] { return SendDeviceCommand(DEV_CMD_GET_DATA, index) != DEV_STATUS_BUSY; }));
    EXPECT_EQ(device().scanCount, 1);
    EXPECT_EQ(ValuesOf(device(), 0, 2), "230.5 0");
    StringToDevice(index, "*IDN?\r\n");
    EXPECT_EQ(StringFromDevice(index, 12), "YOKOGAWA,760");
    EXPECT_THAT(meter.unknown, IsEmpty());

    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    Add(DeviceType::WT3000);
    device().interfaceType = InterfaceType::USB;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_ERROR);
    EXPECT_THAT(user.shown, ElementsAre("Necessary runtime DLLs not found!"));
    platform::TheUsbTmcFolders() = {};
}

TEST_F(PowerMeters, TakeNoValueFromABadBlock)
{
    Vxi11Server server([this](const QByteArray& message) { return meter.Answer(message); });
    AddNetworkMeter();
    Prepare();
    const QByteArrayList blocks = {"#",
                                   "#0",
                                   "#x000004abcd\n",
                                   "#6000000\n",
                                   "#6000003abc\n",
                                   "no block at all\n",
                                   "#9999999999abcd\n",
                                   "#6000016abcd\n",
                                   QByteArray(4000, '#')};
    for (const QByteArray& block : blocks) {
        SCOPED_TRACE(block.left(20).toStdString());
        {
            const std::scoped_lock lock(meter.mutex);
            meter.forcedValues = block;
        }
        // The connection that the block before has ended may still be on its way back.
        EXPECT_TRUE(Eventually([this] {
            engine.clock.Advance(3);
            EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
            return device().errorDetail != PollError::NoReply;
        }));
        EXPECT_EQ(device().scanCount, 0);
    }
    // A short one has its own values and no others.
    {
        const std::scoped_lock lock(meter.mutex);
        meter.forcedValues = "#14" + QByteArray::fromHex("43668000") + "\n";
    }
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(3);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_EQ(ValuesOf(device(), 0, 4), "230.5 (4) (4) (4)");
}

TEST_F(PowerMeters, ALostLinkIsRestoredDuringAMeasurement)
{
    Vxi11Server server([this](const QByteArray& message) { return meter.Answer(message); });
    AddNetworkMeter();
    Settings().harmonics = true;
    Settings().harmonicOrder = 3;
    const DecodedFile file = RecordWithOutage([&] { server.Vanish(); },
                                              [&] {
                                                  meter.SwitchOffAndOn();
                                                  // It may shorten its words now.
                                                  meter.normalItems[2] = "IRMS,SIGMA";
                                                  server.Return();
                                              });
    EXPECT_EQ(file.blocks.front().values[0], (DecodedValue{0, 230.5f}));
    EXPECT_EQ(file.blocks.back().values[0], (DecodedValue{0, 230.5f}));
    EXPECT_EQ(file.blocks.back().values[256], (DecodedValue{0, 1.1f}));
    EXPECT_TRUE(std::ranges::any_of(file.blocks, [](const auto& block) { return block.values[0]->status != 0; }));
}

TEST_F(PowerMeters, AfterAnOutageInWhichItsItemsWereChangedNoReadingIsAnotherQuantity)
{
    Vxi11Server server([this](const QByteArray& message) { return meter.Answer(message); });
    AddNetworkMeter();
    const DecodedFile file = RecordWithOutage([&] { server.Vanish(); },
                                              [&] {
                                                  meter.normalItems[0] = "URMS,2";
                                                  server.Return();
                                              });
    EXPECT_EQ(file.blocks.front().values[0]->status, 0);
    EXPECT_EQ(file.blocks.back().values[0]->status, 4);
}

TEST_F(PowerMeters, AnItemThatIsChangedDuringAMeasurementIsNoticed)
{
    Vxi11Server server([this](const QByteArray& message) { return meter.Answer(message); });
    AddNetworkMeter();
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const RangeChange change(engine, index, [this] {
        const std::scoped_lock lock(meter.mutex);
        meter.normalItems[0] = "IRMS,1";
    });
    EXPECT_EQ(std::pair(change.lostValues, change.valuesBehindCheck), std::pair(0, 0));
    EXPECT_TRUE(change.lastValue);
    EXPECT_EQ(device().channelInfo[0].unit, "A");
}

TEST_F(PowerMeters, AfterASuspensionAnOlderOneIsAskedForItsFunctionsAgain)
{
    std::atomic<int> element = 1;
    PtyPeer line(9);
    line.Serve([&element](const QByteArray& request) -> QByteArray {
        if (request == "OE\r\n")
            return "ERR 00\r\n";
        if (request == "OS\r\n")
            return "MODEL253760\r\nEND\r\n";
        if (request.startsWith("OF"))
            return request.first(request.indexOf('?')) + ",1," + QByteArray::number(element) + "\r\n";
        return request == "OD\r\n" ? "V1  N 12.50E+0\r\nEND\r\n" : QByteArray();
    });
    Add(DeviceType::WT230);
    WireToCom(index, 9);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    for (const int next : {1, 2}) {
        Scan(*project, 5);
        EXPECT_TRUE(project->channels[0].run.current.IsValid());
        ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
        Scan(*project, 3);
        element = next;
        ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    }
    Scan(*project, 5);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());
    QueryDeviceInfo(index);
    Scan(*project, 5);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

TEST_F(PowerMeters, TheOlderOnesAnswerInTexts)
{
    struct Case {
        DeviceType type;
        QByteArray listing;
        QByteArray reply;
        int shown;
        const char* expected;
    };
    const Case cases[] = {
        {DeviceType::WT230, "MODEL253760\r\nEND\r\n",
         "V1  N 12.50E+0,A1  I 99999\r\nW1  N 888888\r\nV2  N -2.5E-3,A2  N what\r\nEND\r\n", 7,
         "12.5 (4) (2) (1) -0.0025 (1) (4)"},
        {DeviceType::WT1030, "MODEL253630\r\nHA0\r\nEND\r\n",
         "V  1N 100.0E+0,A  1I 0,HM  N 123:45:06\nPF 1X 0.5\nNew9N 7,W  1N 9.91E+37\nEND\n", 11,
         "100 (2) (1) (4) (4) (1) (4) (4) (4) 123.752 (4)"},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(GetDeviceTypeName(each.type).toStdString());
        PtyPeer line(9);
        line.Serve([&each](const QByteArray& request) -> QByteArray {
            if (request == "OE\r\n")
                return "ERR 00\r\n";
            if (request == "OS\r\n")
                return each.listing;
            if (request.startsWith("OF"))
                return request.first(request.indexOf('?')) + (request == "OF2?\r\n" ? ",0,1\r\n" : ",1,1\r\n");
            return request == "OD\r\n" ? each.reply : QByteArray();
        });
        Add(each.type);
        WireToCom(index, 9);
        Prepare();
        ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        EXPECT_EQ(ValuesOf(device(), 0, each.shown), each.expected);
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    }
    EXPECT_EQ(WTItemCodeTable(DeviceType::WT1030M).size(), 79);
    EXPECT_EQ(WTItemCodeTable(DeviceType::WT2030).size(), 72);
    EXPECT_EQ(WTItemCodeTable(DeviceType::WT2010).size(), 25);
}

/// The library that stands in for the bus sends back what it was sent, so the test writes the reply.
TEST_F(PowerMeters, AReplyMayTakeSeveralReadsOfTheBus)
{
    const QString library = STANDIN_DIR + "/libgpib.so";
    qputenv("ZELK_GPIB_LIBRARY", library.toUtf8());
    platform::Library standIn;
    void (*holdReads)(bool) = nullptr;
    ASSERT_TRUE(standIn.Load(library) && standIn.Resolve("StandInHoldReads", holdReads));
    Add(DeviceType::WT130);
    WireToCom(index, 5, InterfaceType::GPIB);
    device().channels = 3;
    device().channelInfo.resize(3);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    StringToDevice(index, "V1  N 12.50,V2  N 7,");
    device().pollStep = 0;
    const auto poll = [this] { return SendDeviceCommand(DEV_CMD_GET_DATA, index) != DEV_STATUS_BUSY; };
    const auto pollAWhile = [&poll] {
        for (int step = 0; step < 20; ++step, std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            ASSERT_FALSE(poll());
    };
    holdReads(true);
    pollAWhile();
    // The first read ends while nobody asks for it, so that the next cannot come too early.
    holdReads(false);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    holdReads(true);
    pollAWhile();
    StringToDevice(index, "\r\nEND\r\n");
    holdReads(false);
    EXPECT_TRUE(Eventually(poll));
    EXPECT_EQ(ValuesOf(device(), 0, 3), "12.5 7 (1)");
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    ShutdownPorts();
}

TEST_F(PowerMeters, AnotherModelIsRefused)
{
    PtyPeer line(9);
    line.Serve([](const QByteArray& request) -> QByteArray {
        return request == "OE\r\n" ? "ERR 00\r\n" : request == "OS\r\n" ? "MODEL253630\r\nMTF1\r\nEND\r\n" : "";
    });
    Add(DeviceType::WT1030);
    WireToCom(index, 9);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_EXCEPTION);
    EXPECT_THAT(user.shown, ElementsAre("The connected instrument is not a WT1030."));
}

TEST_F(PowerMeters, SetupsGoOutAndBack)
{
    Vxi11Server server([this](const QByteArray& message) { return meter.Answer(message); });
    AddNetworkMeter();
    Settings().harmonics = true;
    Settings().harmonicOrder = 3;
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const QString path = TestPath("items.wt5");
    user.files = {{path}, {path}};
    user.answers = {REQ_YES, REQ_YES};
    ASSERT_TRUE(ReceiveSetup(index));
    const QByteArray setup = ReadTestFile(path);
    const QByteArray data = FindDeviceSetupData(setup).value_or("").toByteArray();
    EXPECT_TRUE(data.startsWith("ITEM1 URMS,1\nITEM2 NONE\nITEM3 IRMS,SIGMA\nITEM4 P,2\nITEM5 NONE\n"))
        << data.left(99).constData();
    EXPECT_EQ(data.count('\n'), 255);
    EXPECT_EQ(meter.TakeReceived().last(), ":NUMERIC:NORMAL:NUMBER 15") << "as before";

    SendSetup(index);
    const QByteArrayList sent = meter.TakeReceived();
    EXPECT_THAT(sent.mid(0, 6),
                ElementsAre(":NUM:CLEAR ALL", ":NUMERIC:ITEM1 URMS,1", ":DISP:NUM:NORMAL:VAL4:ITEM1 URMS,1",
                            ":DISP:NUM:NORMAL:VAL8:ITEM1 URMS,1", ":DISP:NUM:NORMAL:VAL16:ITEM1 URMS,1",
                            ":DISP:NUM:NORMAL:MATRIX:ITEM1 URMS,1"));
    EXPECT_THAT(sent, testing::Not(Contains(":NUMERIC:ITEM2 NONE")));
    EXPECT_THAT(meter.unknown, IsEmpty());

    ASSERT_EQ(SendDeviceCommand(DEV_CMD_SETUP_ITEMS, index), DEV_STATUS_CONTINUE);
    EXPECT_THAT(device().setupItems.mid(0, 3), ElementsAre("URMS,1", "NONE", "IRMS,SIGMA"));
    EXPECT_THAT(device().setupItems.mid(255, 5), ElementsAre("U,1", "U,1", "U,1(1)", "U,1(2)", "U,1(3)"));
}

/// A setup with harmonics, or in place of them a standard one, goes from the instrument to a file and back.
class PowerMeterLinks : public PowerMeters {
protected:
    /// The first items of the file, and then what the instrument got.
    void ExpectSetup(const QByteArray& file, const QByteArrayList& commands)
    {
        const QString path = TestPath("setup.wt");
        user.files = {{path}, {path}};
        meter.TakeReceived();
        ASSERT_TRUE(ReceiveSetup(index)) << user.shown.join('\n').toStdString();
        const QByteArray content = ReadTestFile(path);
        const QByteArray data = FindDeviceSetupData(content).value_or("").toByteArray();
        EXPECT_TRUE(data.startsWith(file)) << data.left(99).constData();
        meter.TakeReceived();
        SendSetup(index);
        // A line may still have brought the end of what was sent before.
        const QByteArrayList sent = meter.TakeReceived();
        EXPECT_EQ(sent.mid(sent.indexOf(commands.first()), commands.size()), commands);
        EXPECT_THAT(meter.unknown, IsEmpty());
    }
};

TEST_F(PowerMeterLinks, AFramedWT1600ListsHarmonicsInPlaceOfItsItems)
{
    meter.analysesHarmonics = true;
    meter.lengthDigits = 4;
    meter.listItems = {"U,1,TOT", "I,2,3"};
    FramedMeter framed(meter);
    const platform::MovedPort moved(10001, framed.peer.Port());
    Add(DeviceType::WT1600);
    WireToTcp(index, framed.peer);
    Settings().password = "secret";
    Settings().harmonics = true;
    user.answers = {REQ_YES};
    ExpectSetup("\x01HA\r\nITEM1 U,1,TOT\nITEM2 I,2,3\nITEM3 NONE\n",
                {":NUM:HARM:ITEM1 U,1,TOT", ":NUM:HARM:ITEM2 I,2,3"});
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(device(), 0, 3), "230.5 0 (4)");

    // Somebody uses it elsewhere meanwhile.
    framed.peer.Vanish();
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    meter.Answer(":HARMonics:STAT OFF");
    framed.peer.Return();
    framed.Serve();
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(6);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_EQ(ValuesOf(device(), 0, 3), "230.5 0 (4)");
}

TEST_F(PowerMeterLinks, AFramedWT3000HasItsListOfHarmonicsSetUp)
{
    FramedMeter framed(meter);
    const platform::MovedPort moved(10001, framed.peer.Port());
    Add(DeviceType::WT3000);
    WireToTcp(index, framed.peer);
    Settings().password = "secret";
    Settings().harmonics = true;
    user.answers = {REQ_NO};
    ExpectSetup("\x01HA\r\nITEM1 U,1\nITEM2 NONE\nITEM3 I,2\n",
                {":NUM:LIST:CLEAR ALL", ":NUM:LIST:ITEM1 U,1", ":NUM:LIST:ITEM3 I,2"});
}

TEST_F(PowerMeterLinks, ASerialOneKeepsUpWithItsSetup)
{
    PtyPeer line(9);
    line.Serve([this](const QByteArray& message) { return meter.Answer(message); });
    Add(DeviceType::WT330);
    meter.identification = "YOKOGAWA,WT330";
    WireToCom(index, 9);
    device().timeout = 0.5;
    user.cancelAtPercent = 10;
    EXPECT_FALSE(ReceiveSetup(index));
    EXPECT_THAT(user.shown, IsEmpty());
    QByteArrayList sent;
    EXPECT_TRUE(Eventually([&] {
        sent += meter.TakeReceived();
        return sent.endsWith(":NUMERIC:NORMAL:NUMBER 15");
    })) << "as before";
    user.cancelAtPercent.reset();
    ExpectSetup("ITEM1 URMS,1\nITEM2 NONE\nITEM3 IRMS,SIGMA\n",
                {":NUM:CLEAR ALL", ":NUMERIC:ITEM1 URMS,1", ":NUMERIC:ITEM3 IRMS,SIGMA"});
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(device(), 0, 5), "230.5 (4) 1.25 (1) (4)");
}

TEST_F(PowerMeterLinks, OneOnTheBusIsSetUpAndMeasured)
{
    const QString library = STANDIN_DIR + "/libgpib.so";
    qputenv("ZELK_GPIB_LIBRARY", library.toUtf8());
    platform::Library bus;
    using Responder = std::function<std::string(const std::string&)>;
    void (*serve)(const Responder*) = nullptr;
    ASSERT_TRUE(bus.Load(library) && bus.Resolve("StandInServe", serve));
    std::atomic<bool> isPulledOut = false;
    std::string lastCommand = "none";
    const Responder responder = [&](const std::string& message) {
        isPulledOut = isPulledOut || message.starts_with(lastCommand);
        return isPulledOut ? std::string() : meter.Answer(QByteArray::fromStdString(message)).toStdString();
    };
    serve(&responder);
    meter.identification = "YOKOGAWA,WT1800";
    Add(DeviceType::WT1800);
    WireToCom(index, 5, InterfaceType::GPIB);
    user.answers = {REQ_NO};
    ExpectSetup("ITEM1 URMS,1\nITEM2 NONE\nITEM3 IRMS,SIGMA\n",
                {":NUM:CLEAR ALL", ":NUMERIC:ITEM1 URMS,1", ":NUMERIC:ITEM2 NONE", ":NUMERIC:ITEM3 IRMS,SIGMA"});
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(device(), 0, 5), "230.5 (4) 1.25 (1) (4)");
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);

    lastCommand = ":NUMERIC:ITEM2";
    user.files = {{TestPath("setup.wt")}};
    user.answers = {REQ_NO};
    SendSetup(index);
    EXPECT_THAT(user.shown, Contains("Device not ready"));
    serve(nullptr);
    ShutdownPorts();
}

TEST(WTSettings, KeepTheirLinesAndReadTheOlderForms)
{
    WTSettings settings;
    settings.user = "Müller";
    settings.password = "geheim";
    settings.usbId = "91K";
    settings.harmonics = true;
    settings.listItems = 7;
    LocalLinesWriter writer;
    settings.Write(writer);
    EXPECT_TRUE(writer.Bytes().startsWith("1,40,1,2,0\n"));
    EXPECT_FALSE(writer.Bytes().contains("geheim"));
    WTSettings copy;
    LocalLinesReader reader(writer.Bytes());
    copy.Read(reader);
    EXPECT_EQ(copy.user + copy.password + copy.usbId, "Müllergeheim91K");
    EXPECT_EQ(copy.ChannelCount(), 255 + 7 * 42);

    WTSettings old;
    const QByteArray oldLines = "1,0,0,0,0\n\r\n\r\n55\r\n9,0,0,0,0,0\r\n";
    LocalLinesReader oldReader(oldLines);
    old.Read(oldReader);
    EXPECT_EQ(old.usbId, "1");
    EXPECT_EQ(old.harmonicOrder, 40);
    EXPECT_EQ(old.listItems, 64);
}

} // namespace
