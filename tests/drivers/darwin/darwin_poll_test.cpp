#include "common/format.h"
#include "common/time/clock.h"
#include "darwin_rig.h"
#include "drivers/kit/device_jobs.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"
#include "support/gpib_bus.h"
#include "support/outage.h"

using testing::Contains;
using testing::ElementsAre;

namespace {

TEST(DarwinSystem, SurvivesItsLines)
{
    DarwinSystemInfo system(DeviceType::DA100);
    system.expandable = true;
    system.mainUnitModules = {16, 22};
    system.mainUnitSoftwareRelays = 1;
    system.subunitCount = 2;
    system.subunits[1].modules = {0, 8, 21};
    system.subunits[1].number = 4;
    system.options = {DarwinOption::Math, DarwinOption::Rrjc};
    system.transmitAlarms = true;
    system.retransmissionOutputs[1] = 911;
    LocalLinesWriter writer;
    system.Write(writer);
    EXPECT_TRUE(
        writer.Bytes().startsWith("1,2,1,60,0\r\n16,22,0,0,0,0,\r\n0,1,0,0,0,0,0,0,0,0\r\n4,0,8,21,0,0,0,0,0,0\r\n"
                                  "5\r\n60\r\n1\r\n0\n911\n0\n"))
        << writer.Bytes().left(90).constData();
    DarwinSystemInfo copy(DeviceType::DA100);
    LocalLinesReader reader(writer.Bytes());
    copy.Read(reader);
    EXPECT_FALSE(IsOtherDarwinSystem(copy, system));
    EXPECT_EQ(copy.mainUnitSoftwareRelays, 1);
    EXPECT_TRUE(copy.transmitAlarms);
    EXPECT_THAT(copy.UsedAnalogOutputs(), ElementsAre(911));
    // A power module has six inputs.
    EXPECT_EQ(copy.TotalChannels(), 10 + 6 + 10 + 60);
    EXPECT_EQ(MakeDarwinChannelNames(copy).mid(9, 8).join(' '), "010 411 412 413 414 415 416 421");
}

TEST(DarwinSystem, IsReadFromItsOwnDescription)
{
    const QByteArray description = "MODEL:\r\nDC100-2\r\nCH:\r\nANALOG 020\r\nMATH 060\r\nOPTION:\r\nRRJC\r\nEND\r\n"
                                   "----------\nUNITS\r\n"
                                   "I 0=RELAY  5F 1=OUTPUT 50 2=COMM   4A 3=------ 00\r\n"
                                   "0 0=INPUT  3B 1=AC     65 2=------ 00 3=PULSE  68 4=INPUT  77 5=------ 00\r\n"
                                   "3 0=DI     1B 1=------ 00 2=------ 00 3=------ 00\r\n";
    const std::optional<DarwinSystemInfo> system = ParseDarwinSystem(description);
    ASSERT_TRUE(system);
    EXPECT_EQ(system->model, DeviceType::DC100);
    EXPECT_TRUE(system->expandable);
    EXPECT_THAT(system->mainUnitModules, ElementsAre(16, 22, 20, 0, 0, 0));
    EXPECT_THAT(system->subunits[0].modules, ElementsAre(1, 8, 0, 13, 1, 0));
    EXPECT_EQ(system->subunits[1].number, 3);
    EXPECT_TRUE(system->subunits[1].fourSlots);
    EXPECT_EQ(system->options, Flags({DarwinOption::Math, DarwinOption::Floppy, DarwinOption::Rrjc}));
    EXPECT_EQ(system->AnalogOutputs().front(), 911);
    for (qsizetype length = 0; length < description.size(); ++length)
        ParseDarwinSystem(description.first(length));
}

class DarwinPolls : public DarwinRig {
protected:
    QString ValuesOf(int scan, int first, int count)
    {
        QStringList texts;
        for (int channel = first; channel < first + count; ++channel) {
            const DeviceScanValue value = GetScanValue(GetScanRecord(device(), scan), channel);
            texts += value.status == ValueStatus::Valid ? QString::number(value.value)
                                                        : Format("(%d)", static_cast<int>(value.status));
        }
        return texts.join(' ');
    }
};

TEST_F(DarwinPolls, DeliverValuesStatusesAlarmsAndTheTimeOfTheUnit)
{
    AddMathChannels();
    unit.channels[0] = {.name = "001", .raw = -1234, .alarms = 0x0615};
    unit.channels[1].raw = 0x7FFF;
    unit.channels[2].raw = 0x8001;
    unit.channels[3].raw = 0x8003;
    unit.channels[4].skipped = true;
    unit.channels[11].raw = 0x7FFF7FFF;
    Connect();
    System().transmitAlarms = true;
    Prepare();
    unit.TakeCommands();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_THAT(unit.TakeCommands(), ElementsAre("TS0", "\033T", "FM1,001,010", "FM3,A01,A30"));
    EXPECT_EQ(ValuesOf(0, 0, 6), "-123.4 (2) (3) (1) (4) 0.6");
    EXPECT_EQ(ValuesOf(0, 10, 2), "-7000 (2)");
    EXPECT_EQ(GetScanStatusValues(device(), 0)[0], 0x0413);
    EXPECT_NEAR(GetScanTime(GetScanRecord(device(), 0)), GetLocalTimeSeconds(), 1);
}

TEST_F(DarwinPolls, TakeNothingFromAUnitThatRefusesAndSetItUpAgain)
{
    Connect();
    Prepare();
    Edit([](DarwinUnit& each) { each.refused = {"FM1"}; });
    engine.clock.Advance(10);
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    Edit([](DarwinUnit& each) { each.refused = {}; });
    unit.TakeCommands();
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(10);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_THAT(unit.TakeCommands(), Contains("CS1"));
    EXPECT_FALSE(TheEngine().channelsUnknown[index]);

    Edit([](DarwinUnit& each) { each.refused = {"FM1"}; });
    engine.clock.Advance(10);
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    Edit([](DarwinUnit& each) {
        each.refused = {};
        each.channels[0].decimals = 3;
    });
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(10);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_TRUE(TheEngine().channelsUnknown[index]) << "its readings have another scale now";
}

TEST_F(DarwinPolls, TakeBufferedScansOneByOneAndEachOnce)
{
    unit.channels[0].alarms = 0x0615;
    Connect();
    System().transmitAlarms = true;
    device().sampleInterval = 0.5;
    Prepare();
    EXPECT_THAT(unit.TakeCommands({"_F"}), ElementsAre("_F0,001,010,1,0,5")) << "every fifth scan of the unit";
    const double now = GetLocalTimeSeconds();
    Edit([now](DarwinUnit& each) {
        each.buffer = {{now - 1.5, 11}, {now - 1, 12, true}, {now - 0.5, 13, false, true}, {now, 14}};
    });
    device().errorMode = 5;
    device().timeout = 1;
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    ASSERT_EQ(device().scanCount, 4);
    for (int scan = 0; scan < 4; ++scan) {
        EXPECT_EQ(ValuesOf(scan, 0, 1), QString::number(1.1 + 0.1 * scan));
        EXPECT_NEAR(GetScanTime(GetScanRecord(device(), scan)), now - 1.5 + 0.5 * scan, 0.11);
        EXPECT_EQ(GetScanStatusValues(device(), scan)[0], 0x0413);
    }
    EXPECT_THAT(unit.TakeCommands({"_D"}), ElementsAre("_D1", "_D0", "_D0", "_D2", "_D0", "_D2", "_D0", "_D0"));

    // An empty buffer gives way to the present values.
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(0, 0, 2), "0.1 0.2");
    // One that ran over is begun anew.
    Edit([now](DarwinUnit& each) { each.buffer.assign(61, {now, 1}); });
    EXPECT_EQ(PollDevice(index), DEV_STATUS_PENDING);
    Edit([](DarwinUnit& each) { each.buffer.clear(); });
    unit.TakeCommands();
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(3);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_THAT(unit.TakeCommands({"_F"}), ElementsAre("_F0,001,010,1,0,5"));

    // While the system is asked for its channels, a poll keeps to the interval before.
    ASSERT_TRUE(Eventually([this] { return !IsDeviceJobRunning(index); }));
    device().sampleInterval = 2;
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(3);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_THAT(unit.TakeCommands({"_"}), ElementsAre("_F1"));
}

TEST_F(DarwinPolls, FailAlsoInAnOutageInWhichTheIntervalChanged)
{
    Connect();
    Prepare();
    line.StopServing();
    device().sampleInterval = 0.5;
    SetDeviceTimeout(index, 0.5);
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(10);
        return PollDevice(index) == DEV_STATUS_ERROR;
    }));
}

TEST_F(DarwinPolls, AUnitThatIsSwitchedOffCostsTheOthersNothing)
{
    for (const bool isUnplugged : {false, true}) {
        SCOPED_TRACE(isUnplugged);
        if (!isUnplugged)
            Connect();
        device().timeout = 1;
        device().errorMode = 0;
        const Outage outage(engine, index, [&](bool isPresent) {
            if (!isPresent)
                isUnplugged ? line.Unplug() : line.StopServing();
            else if (isUnplugged)
                line.Plug();
            if (isPresent)
                unit.Serve(line);
        });
        EXPECT_GT(outage.lastValue, 0);
        EXPECT_GE(outage.missedScans, 10);
        EXPECT_EQ(outage.scansLostByOthers, 0);
    }
}

TEST_F(DarwinPolls, AStationThatIsSwitchedOffCostsTheOthersNothing)
{
    Connect(DeviceType::DR232);
    device().interfaceType = InterfaceType::RS422A;
    device().secAddress = 5;
    device().timeout = 1;
    device().errorMode = 0;
    const Outage outage(engine, index, [this](bool isPresent) { isPresent ? unit.Serve(line) : line.StopServing(); });
    EXPECT_GT(outage.lastValue, 0);
    EXPECT_GE(outage.missedScans, 10);
    EXPECT_EQ(outage.scansLostByOthers, 0);
}

/// There it answers only what asks for data.
TEST_F(DarwinPolls, WorkOnTheBusToo)
{
    AddMathChannels();
    Connect();
    const GpibBus bus([this](const QByteArray& text) { return unit.RespondOnBus(text); });
    WireToCom(index, 5, InterfaceType::GPIB);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    Prepare();
    unit.TakeCommands();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_THAT(unit.TakeCommands(), ElementsAre("TS0", "\033T", "FM1,001,010", "FM3,A01,A30"));
    EXPECT_EQ(ValuesOf(0, 9, 2), "1 -7000");

    device().sampleInterval = 0.5;
    Edit([](DarwinUnit& each) { each.fillsBuffer = true; });
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(3);
        return PollDevice(index) == DEV_STATUS_DONE && device().scanCount > 1;
    }));
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST_F(DarwinPolls, DoWithoutTheBufferOfAUnitThatHasNone)
{
    unit.refused = {"_"};
    Connect();
    device().sampleInterval = 0.5;
    Prepare();
    EXPECT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(0, 0, 2), "0.1 0.2");
}

TEST_F(DarwinPolls, DeliverWhatTheUnitHasHandedOutBeforeItFails)
{
    Connect();
    device().sampleInterval = 1;
    Prepare();
    const double now = GetLocalTimeSeconds();
    Edit([now](DarwinUnit& each) {
        each.buffer = {{now - 1, 11}, {now, 12, true}};
        each.refused = {"_D2"};
    });
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(device().scanCount, 1);
    EXPECT_EQ(ValuesOf(0, 0, 1), "1.1");
}

} // namespace
