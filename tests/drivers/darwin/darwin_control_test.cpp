#include "darwin_rig.h"
#include "drivers/darwin/darwin_set_file.h"
#include "engine/devices/commands/device_update_info.h"
#include "engine/devices/io_lists/io_lists.h"
#include "support/data_file_decoder.h"

using testing::Contains;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::Not;

namespace {

class DarwinControl : public DarwinRig {
protected:
    std::pair<DeviceStatus, QByteArrayList> WriteOutputs()
    {
        unit.TakeCommands();
        DeviceStatus status = DEV_STATUS_NOT_AVAILABLE;
        Eventually(
            [&] { return (status = SendDeviceCommand(DEV_CMD_WRITE_OUTPUTS, index)) != DEV_STATUS_NOT_AVAILABLE; });
        return {status, unit.TakeCommands({"VD", "CM"})};
    }
};

TEST_F(DarwinControl, AlarmLimitsReachTheUnitWithTheDecimalsOfTheirRange)
{
    AddMathChannels();
    unit.settings = {"SR001,VOLT,20MV,0,20000",
                     "SR002,TC,K,0,1000",
                     "SR003,SCL,VOLT,2V,0,20000,0,1000,2",
                     "SR004,RTD,PT1S,0,100",
                     "SOA01,ON,001+002,0,100,3",
                     "SA001,1,H,1500,I01",
                     "SA001,2,L,1500,I02",
                     "SA002,1,OFF",
                     "SA003,1,RH,150,OFF",
                     "SA004,1,OFF",
                     "SAA01,1,OFF"};
    unit.refused = {"SA004,1,H"};
    Connect();
    Prepare();
    const auto level = [](int input, int number = 0, int type = 0) {
        DeviceUpdateInfo info;
        info.deviceInput = input;
        info.level = number;
        info.on = true;
        info.limit = 1.5f;
        info.alarmType = type;
        return info;
    };
    std::vector<DeviceUpdateInfo> levels = {level(0), level(0, 1), level(1),      level(2, 0, 2),
                                            level(3), level(10),   level(1, 0, 7)};
    DeviceCommandBlock block(DEV_CMD_SET_DEVICE_PARAMETERS);
    block.deviceUpdates = &levels;
    unit.TakeCommands();
    Send(block);
    const auto has = [](DeviceStatus status) { return Field(&DeviceUpdateInfo::status, status); };
    EXPECT_THAT(levels, ElementsAre(has(DEV_STATUS_UNCHANGED), has(DEV_STATUS_CONTINUE), has(DEV_STATUS_CONTINUE),
                                    has(DEV_STATUS_UNCHANGED), has(DEV_STATUS_EXCEPTION), has(DEV_STATUS_CONTINUE),
                                    has(DEV_STATUS_EXCEPTION)));
    EXPECT_THAT(unit.TakeCommands({"SA"}),
                ElementsAre("SA001,2,H,1500,I02", "SA002,1,H,15,OFF", "SA004,1,H,150,OFF", "SAA01,1,H,1500,OFF"));
}

TEST_F(DarwinControl, TheRelaysOfAModuleAreSwitchedTogether)
{
    Connect();
    System().expandable = true;
    System().mainUnitModules = {15, 0, 16};
    System().mainUnitSoftwareRelays = 3;
    InitDeviceIoLists();
    ASSERT_EQ(DigitalOutputList().Count(), 14);
    EXPECT_EQ(DigitalOutputList().Find(4)->name, device().name + ": RI21");
    EXPECT_EQ(DigitalOutputList().Find(13)->outputNumber, 930);
    DeviceCommandBlock block(DEV_CMD_SET_DIGITAL_OUTPUTS);
    block.outputs.count = 14;
    block.outputs.states = block.outputs.setMask = AllocBitBuffer(14);
    SetBit(block.outputs.setMask, 5, true);
    for (const int on : {0, 4, 5, 13})
        SetBit(block.outputs.states, on, true);
    EXPECT_EQ(Send(block).status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(WriteOutputs(), std::pair(DEV_STATUS_CONTINUE, QByteArrayList{"VDI21,SET,0203"}));
    SetBit(block.outputs.setMask, 0, true);
    Send(block);
    EXPECT_EQ(WriteOutputs().second, QByteArrayList{"VDI01,SET,0001;VDI21,SET,0203"});
    Edit([](DarwinUnit& each) { each.refused = {"VD"}; });
    Send(block);
    EXPECT_EQ(WriteOutputs().first, DEV_STATUS_ERROR);
}

TEST_F(DarwinControl, AnalogOutputsFollowTheValuesOfTheProgram)
{
    AddMathChannels();
    Connect();
    System().subunits[0].modules[2] = 23;
    System().retransmissionOutputs[3] = 22;
    InitDeviceIoLists();
    ASSERT_EQ(AnalogOutputList().Count(), 30);
    EXPECT_EQ(AnalogOutputList().Find(0)->name, device().name + ": A022");
    EXPECT_EQ(AnalogOutputList().Find(1)->name, device().name + ": C02");
    Prepare();
    device().inUse = true;
    EXPECT_THAT(unit.TakeCommands({"AO"}), ElementsAre("AO022,C01"));
    for (const int output : {0, 2}) {
        AnalogOutputInfo& analog = *AnalogOutputList().Find(output);
        analog.value = -12.6f;
        analog.pending = true;
    }
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_WRITE_OUTPUT_VALUE)).status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(WriteOutputs(), std::pair(DEV_STATUS_CONTINUE, QByteArrayList{"CMC01,-13;CMC03,-13"}));
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_THAT(unit.TakeCommands({"AO"}), ElementsAre("AO022,OFF"));
}

// Setups

TEST_F(DarwinControl, ASetupIsReceivedAsASetFileAndSentBack)
{
    Connect();
    user.files = {{TestPath("boiler.ast")}, {TestPath("boiler.ast")}, {TestPath("boiler.ast")}};
    ASSERT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_EXPORT)).status, DEV_STATUS_CONTINUE);
    const std::optional<DarwinSetFile> set = DarwinSetFile::Read(ReadTestFile(TestPath("boiler.ast")));
    ASSERT_TRUE(set);
    EXPECT_THAT(set->lines, ElementsAre('!' + ("X=" + QByteArray(96, '0')) + "VE01M1LE01T1", "DM001", "DR001", "DI0",
                                        "SR001,VOLT,2V,0,1", "SN001,V", "SA001,1,OFF", "SG01,TEXT", "SV0.5", "MH1"));
    EXPECT_EQ(set->systemBlock.left(2).toHex(), "0100");

    const QByteArrayList words = {"DS", "DM", "DR", "DI", "XE", "SR", "MH"};
    unit.TakeCommands();
    user.answers = {REQ_YES, REQ_ALTERNATIVE};
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE)).status, DEV_STATUS_EXCEPTION)
        << "the unit knows none of the last lines";
    EXPECT_THAT(unit.TakeCommands(words),
                ElementsAre("DS1", "DM001", "DR001", "DI0", "XE0001", "SR001,VOLT,2V,0,1", "MH1"));
    EXPECT_TRUE(user.shown.join('\n').contains("couldn`t be sent correctly"));
    Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE));
    EXPECT_THAT(unit.TakeCommands(words), ElementsAre("SR001,VOLT,2V,0,1", "MH1"));

    // While it computes, it does not take the base part.
    for (const QByteArray& refused : {"DS1", "XE0001"}) {
        Edit([&](DarwinUnit& each) { each.refused = {refused}; });
        user.files = {{TestPath("boiler.ast")}};
        user.answers = {REQ_NO};
        EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE)).status, DEV_STATUS_EXCEPTION) << refused.constData();
    }
}

TEST(DarwinSetFiles, HaveTheHeadOfTheMakersProgramAndAreCompleteOrNone)
{
    DarwinSetFile set;
    set.lines = {"!X", "SR001"};
    const QByteArray file = set.Write();
    EXPECT_EQ(file.size(), 240 + 4 + 7);
    EXPECT_EQ(file.left(16).toHex(), "4b53432044570000000100000200"
                                     "0000");
    EXPECT_EQ(file.mid(64, 16), QByteArray("DARWIN Set File\0", 16));
    EXPECT_EQ(DarwinSetFile::Read(file)->lines, set.lines);
    for (const int offset : {0, 2, 4, 6, 8, 10})
        EXPECT_FALSE(DarwinSetFile::Read(QByteArray(file).replace(offset, 1, "O"))) << offset;
    EXPECT_FALSE(DarwinSetFile::Read(file.left(239)));

    const DarwinEquipment large{"02" + QByteArray(192, '0'), "X=" + QByteArray(24, '0') + "0001", {}};
    EXPECT_THAT(large.SetupQueries(), ElementsAre("_T5,001,A60", "_T6,001,A60", "_T7", "_T0,001,A60", "_T1,001,A60",
                                                  "_T2,001,A60", "_T3", "_T4"));
    EXPECT_THAT(DarwinEquipment{"06"}.SetupQueries(),
                ElementsAre("_T5,001,560", "_T7", "_T0,001,560", "_T1,001,560", "_T3", "_T4"));
}

// The memory

TEST_F(DarwinControl, AFileOfTheMemoryBecomesAProject)
{
    unit.channels = {
        {.name = "001"}, {.name = "002", .skipped = true}, {.name = "003"}, {.name = "A01", .decimals = 0}};
    unit.memory = {{"FILE0001", "500MS", {{10, 7, 30, 100000}, {0x8002, 7, 31, 100001}, {12, 7, 0x7FFF, -5}}}};
    Connect();
    user.choices = {0};
    user.files = {{TestPath("memory.pro")}};
    const DeviceCommandBlock block = Send(DeviceCommandBlock(DEV_CMD_DOWNLOAD));
    ASSERT_EQ(block.status, DEV_STATUS_CONTINUE) << user.shown.join('\n').toStdString();
    EXPECT_EQ(QFileInfo(block.text).fileName(), "memory.pro");
    const DecodedFile file = DataFileDecoder({.channels = 3}).Decode(ReadTestFile(TestPath("memory.dat")));
    ASSERT_EQ(file.blocks.size(), 3u) << file.fault;
    EXPECT_EQ(file.blocks[0].values[0], (DecodedValue{0, 1}));
    EXPECT_EQ(file.blocks[0].values[2], (DecodedValue{0, 100000}));
    EXPECT_EQ(file.blocks[1].values[0]->status, static_cast<int>(ValueStatus::NoData));
    EXPECT_EQ(file.blocks[1].values[1], (DecodedValue{0, 3.1f}));
    EXPECT_EQ(file.blocks[2].values[1]->status, static_cast<int>(ValueStatus::Error));
    EXPECT_NEAR(file.blocks[2].time - file.blocks[0].time, 1, 1e-6);
    EXPECT_THAT(unit.TakeCommands(), Contains("BO0"));

    // A cancel, here while nothing comes, leaves the former project, as does a failure.
    Edit([](DarwinUnit& each) { each.memory[0].sendsOnlyHead = true; });
    user.choices = {0};
    user.files = {{TestPath("memory.pro")}};
    user.answers = {REQ_CONFIRMED};
    user.cancelAtPercent = 0;
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_DOWNLOAD)).status, DEV_STATUS_CANCELLED);
    EXPECT_TRUE(QFile::exists(TestPath("memory.dat")));
    Edit([](DarwinUnit& each) { each.refused = {"MF2"}; });
    user.choices = {0};
    user.files = {{TestPath("memory.pro")}};
    user.answers = {REQ_CONFIRMED};
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_DOWNLOAD)).status, DEV_STATUS_ERROR);
    EXPECT_TRUE(QFile::exists(TestPath("memory.dat")));
}

TEST_F(DarwinControl, ADownloadLeavesARunningMeasurementItsByteOrder)
{
    unit.memory = {{"FILE0001", "2S", {std::vector<int>(10, 5)}}};
    Connect();
    Prepare();
    device().inUse = true;
    user.choices = {0};
    user.files = {{TestPath("memory.pro")}};
    ASSERT_EQ(Send(DeviceCommandBlock(DEV_CMD_DOWNLOAD)).status, DEV_STATUS_CONTINUE);
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(GetScanValue(GetScanRecord(device(), 0), 1).value, 0.2f);
}

} // namespace
