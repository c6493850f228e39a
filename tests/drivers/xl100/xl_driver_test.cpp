#include "drivers/kit/device_jobs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/xl100/xl_memory.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/acquisition/engine/zel.h"
#include "xl_rig.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// 24.12.2024 13:05:09 and 500 ms.
QByteArray Block(const char* count, const char* second = "09")
{
    return QByteArray::fromHex("4542 0d0a 0000 0000 0000 0000") + QByteArray::fromHex(count) +
           QByteArray::fromHex("0000 180c180d05") + QByteArray::fromHex(second) +
           QByteArray::fromHex("01f4 0000  ffffffff 007d  ffffffff 0005  ffffffff ffff  ffffffff 8002  ffffffff 0001"
                               "ffffffff ffffff38  ffffffff 80018001") +
           QByteArray::fromHex("ffffffff 00000000").repeated(30) + "##";
}

class XLLoggers : public XLRig {};

TEST_F(XLLoggers, DeliverTheirValuesAndTakeNoneFromABadReply)
{
    Prepare();
    EXPECT_EQ(device().channelNames.join(' ').left(23), "01 02 P01 D01 D02 A01 A");
    EXPECT_EQ(device().channelNames.last(), device().channelInfo.back().name);
    EXPECT_EQ(device().serial, "S5X7");
    const auto poll = [this](const QByteArray& reply) {
        Edit([&](DXRecorder& each) { each.answers["FD 1,01,02,PL01,PL01,DI01,DI02,CA01,CA32"] = reply; });
        return PollDevice(index);
    };
    ASSERT_EQ(poll(Block("0001")), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(device(), 0).left(32), "12.5 (4) (2) (4) 1 -2 (3) 0 0 0 ");
    EXPECT_EQ(GetScanTime(GetScanRecord(device(), 0)), MakeTimeValue({24, 12, 2024, 13, 5, 9, 0.5}));
    device().retries = 0;
    device().errorMode = 2;
    recorder.TakeCommands();
    EXPECT_NE(poll(Block("0002")), DEV_STATUS_DONE);
    EXPECT_EQ(recorder.TakeCommands({"FD"}).size(), 3);
    const auto returns = [&] {
        return Eventually([&] {
            engine.clock.Advance(6);
            return poll(Block("0001")) == DEV_STATUS_DONE;
        });
    };
    EXPECT_TRUE(returns());
    EXPECT_FALSE(TheEngine().channelsUnknown[index]);

    EXPECT_NE(poll(Block("0002")), DEV_STATUS_DONE);
    Edit([](DXRecorder& each) {
        each.answers["FE 1,01,02,PL01,PL01,DI01,DI02,CA01,CA32"].replace("^C     ,1", "^C     ,2");
    });
    EXPECT_TRUE(returns());
    EXPECT_TRUE(TheEngine().channelsUnknown[index]) << "its readings have another scale now";
}

TEST_F(XLLoggers, AreReadWithTheDecimalsThatTheyHaveNow)
{
    const auto setDecimals = [this](const char* from, const char* to) {
        Edit([&](DXRecorder& each) { each.answers["FE 1,01,02,PL01,PL01,DI01,DI02,CA01,CA32"].replace(from, to); });
    };
    Prepare();
    setDecimals("^C     ,1", "^C     ,2");
    WriteTestFile(TestPath("plant.XL1"), "SR 001,VOLT\r\n");
    user.files = {{TestPath("plant.XL1")}};
    ASSERT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE)).status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(device().channelInfo[0].decimals, 2);

    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    setDecimals("^C     ,2", "^C     ,0");
    EXPECT_TRUE(ReadDeviceInfo(index, true).ok);
    EXPECT_EQ(device().channelInfo[0].decimals, 0) << "changed at the logger, between two measurements";
}

TEST_F(XLLoggers, KeepTheirTimeWhileTheyRecordAndFromAUser)
{
    ChangeSettings([](auto& settings) { settings.devices.autoSetTime = true; });
    recorder.clockError = 9;
    Prepare();
    const auto setClock = [this] {
        recorder.TakeCommands();
        engine.clock.Advance(3700);
        Send(DeviceCommandBlock(DEV_CMD_SET_CLOCK));
        EXPECT_TRUE(Eventually([this] { return !IsDeviceJobRunning(index); }));
        return recorder.TakeCommands({"SD2"}).size();
    };
    Edit([](DXRecorder& each) { each.state = DXRecorder::Recording; });
    EXPECT_EQ(setClock(), 0);
    Edit([](DXRecorder& each) { each.state = DXRecorder::Computing; });
    Settings().administrator = false;
    EXPECT_EQ(setClock(), 0);
    Settings().administrator = true;
    EXPECT_EQ(setClock(), 1);
    EXPECT_EQ(recorder.clockError, 0);
}

TEST_F(XLLoggers, AreAskedForNoMoreChannelsThanTheyHave)
{
    Connect();
    device().channels = 16;
    Edit([](DXRecorder& each) { each.answers["IT?"] = "E1 300\r\n"; });
    SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
    EXPECT_EQ(device().channels, 16) << "it has not told";
    Edit([](DXRecorder& each) { each.answers["IT?"] = "EA\r\nIT0\r\nEN\r\n"; });
    recorder.TakeCommands();
    SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
    EXPECT_EQ(device().channels, 8);
    EXPECT_EQ(device().channelNames.size(), 8 + 3 + 32);
    EXPECT_THAT(recorder.TakeCommands({"FE 1"}), ElementsAre("FE 1,01,08,PL01,PL01,DI01,DI02,CA01,CA32"));
}

TEST_F(XLLoggers, TakeAlarmLimitsAndKeepTheirRelays)
{
    Prepare();
    Settings().channelTags = {"001", "031", "P01", "A01"};
    Edit([](DXRecorder& each) {
        const auto list = [](const QByteArray& line) { return "EA\r\n" + line + "\r\nEN\r\n"; };
        each.answers.insert({{"SR 001?", list("SR 001,VOLT,20mV,0,2000")},
                             {"SO 031?", list("SO 031,ON,X,0,1,1")},
                             {"SR P01?", list("SR P01,PULSE")},
                             {"SR A01?", "E1 123 No such channel\r\n"},
                             {"SA 001,1?", list("SA 001,1,ON,H,150,ON,DO02")},
                             {"SA 001,2?", list("SA 001,2,ON,L,150,OFF")},
                             {"SA 031,1?", list("SA 031,1,OFF")},
                             {"BD 001?", list("BD 001,0")}});
    });
    const std::vector<DeviceUpdateInfo> levels = SendLevels(
        {Level(0, 0, 1.5f), Level(0, 0, 1.5f, 5), Level(0, 1, 2, 5), Level(1, 0, 2), Level(2, 0, 1), Level(3, 0, 1)});
    const auto has = [](DeviceStatus status) { return testing::Field(&DeviceUpdateInfo::status, status); };
    EXPECT_THAT(levels, ElementsAre(has(DEV_STATUS_UNCHANGED), has(DEV_STATUS_CONTINUE), has(DEV_STATUS_CONTINUE),
                                    has(DEV_STATUS_CONTINUE), has(DEV_STATUS_EXCEPTION), has(DEV_STATUS_EXCEPTION)));
    EXPECT_EQ(levels[5].message, "No such channel");
    QByteArrayList sent = recorder.TakeCommands({"SA", "BD", "UD"});
    sent.removeIf([](const QByteArray& command) { return command.endsWith('?'); });
    EXPECT_THAT(sent, ElementsAre("SA 001,1,ON,T,150,ON,DO02", "BD 001,5", "SA 001,2,ON,T,200,OFF",
                                  "SA 031,1,ON,H,20,OFF", "UD0"));
}

TEST_F(XLLoggers, HandOutTheirSetupAndTakeItBack)
{
    Connect();
    Edit([](DXRecorder& each) {
        each.answers["FE 0"] = "EA\r\nSR 001,VOLT\r\nST 001,Boiler  \r\nST 002,\r\nEN\r\n";
        each.answers["FE 2"] = "EA\r\nUD0\r\nEN\r\n";
        each.answers["ST 002"] = "E1 211 Not equipped\r\n";
    });
    user.files = {{TestPath("plant.XL1")}, {TestPath("plant.XL1")}};
    ASSERT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_EXPORT)).status, DEV_STATUS_CONTINUE);
    const QByteArray setup = ReadTestFile(TestPath("plant.XL1"));
    EXPECT_TRUE(setup.endsWith("\nUD0\r\nSR 001,VOLT\r\nST 001,Boiler  \r\nST 002,\r\n")) << setup.data();
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_ITEMS)).status, DEV_STATUS_CONTINUE);
    EXPECT_THAT(device().setupItems, ElementsAre("Boiler", ""));

    recorder.TakeCommands();
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE)).status, DEV_STATUS_CONTINUE);
    EXPECT_THAT(recorder.TakeCommands({"UD", "SR", "ST"}),
                ElementsAre("UD0", "SR 001,VOLT", "ST 001,Boiler  ", "ST 002,"));
    EXPECT_TRUE(user.shown.join('\n').contains("plant.XL1")) << "the user learns of rejected lines";

    Edit([](DXRecorder& each) { each.answers["FE 0"] = "E1 351 Logging\r\n"; });
    EXPECT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_EXPORT)).status, DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(user.shown.join('\n').contains("internal logging"));
}

TEST_F(XLLoggers, ListMoreThanOneBlockOfFiles)
{
    const auto files = [](int first, int count) {
        QByteArray lines;
        for (int number = first; number < first + count; ++number)
            lines += QByteArray::number(number) + ".DLO 24/12/24 1000\r\n";
        return lines;
    };
    for (const QByteArray opening : {"EA\r\n", ""}) {
        recorder.answers["ME DIR,/INTERNALMEMORY/*.DLO"] = "EA\r\n" + files(1, 100) + "EN\r\n";
        recorder.answers["ME NEXT"] = opening + files(101, 3) + "  900 KByte free\r\nEN\r\n";
        recorder.answers["ME DIR,/CFCARD"] = "E1 210 No card\r\n";
        recorder.answers["ME DIR,/SDCARD"] = "EA\r\n../../evil.DLO 1\r\n7.DLO 2\r\nEN\r\n";
        Connect();
        const OpenedDevice opened(index);
        BusyWindow window({}, 1);
        const auto memories = ListXLMemory(index, window).value();
        ASSERT_EQ(memories.size(), 2u);
        EXPECT_EQ(memories[0].files.size(), 103u);
        EXPECT_EQ(memories[0].files.back().request, "ME GET,/INTERNALMEMORY/103.DLO");
        ASSERT_EQ(memories[1].files.size(), 1u) << "a name is no path";
        EXPECT_EQ(memories[1].name + memories[1].files[0].name, "SD card7.DLO");
        peer.StopServing();
    }
    EXPECT_THAT(user.shown, IsEmpty());

    recorder.answers["ME NEXT"] = files(101, 3);
    Connect();
    const OpenedDevice opened(index);
    BusyWindow window({}, 1);
    EXPECT_EQ(ListXLMemory(index, window).value()[0].files.size(), 100u);
    EXPECT_TRUE(user.shown.join('\n').contains("may lack files"));
}

} // namespace
