#include "drivers/kit/device_jobs.h"
#include "engine/acquisition/engine/zel.h"
#include "ur_rig.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// 24.12.2024 13:05, the second, and 500 ms.
QByteArray Scan(int second, const char* values)
{
    return QByteArray::fromHex("180c180d05") + static_cast<char>(second) + QByteArray::fromHex("01f4 0000") +
           QByteArray::fromHex(values);
}

constexpr char BigEndian[] = "4542 0d0a 0000 0000 0000 0000";
constexpr char LittleEndian[] = "4542 0d0a 8000 0000 0000 0000";
constexpr char Values[] = "0000 2100 007d  0000 0000 0005  0000 0000 ffffff38  0000 0f00 7fff7fff";
constexpr char SwappedValues[] = "0000 2100 7d00  0000 0000 0500  0000 0000 38ffffff  0000 0f00 ff7fff7f";

QByteArray Block(const char* head, const char* count, const QByteArray& scans)
{
    return QByteArray::fromHex(head) + QByteArray::fromHex(count) + QByteArray(2, '\0') + scans + "##";
}

class URPolls : public URRig {
protected:
    DeviceStatus Poll(const QByteArray& command, const QByteArray& reply)
    {
        Edit([&](DXRecorder& each) { each.answers[command] = reply; });
        return PollDevice(index);
    }
};

TEST(URSettings, SurviveTheirLinesAndNameTheirChannels)
{
    UR10000Settings settings;
    settings.channelCount = 7;
    settings.mathChannelCount = UR10000Settings::MathChannelsFor(7);
    settings.userName = "Müller";
    settings.password = "geheim";
    settings.mathList[6] = 9;
    settings.listExtra = 3;
    const QByteArray lines = FormatLocalLines(settings);
    EXPECT_FALSE(lines.contains("geheim"));
    UR10000Settings copy;
    LocalLinesReader reader(lines);
    copy.Read(reader);
    EXPECT_EQ(FormatLocalLines(copy), lines);
    EXPECT_EQ(copy.userName + copy.password, "Müllergeheim");
    EXPECT_EQ(copy.ChannelNames().join(' '), "01 02 03 04 05 06 07 0A 0B 0C 0D 0E 0F 0G");
    EXPECT_EQ(UR10000Settings::MathChannelsFor(6), 12);

    const QByteArray longList = "1,2,0,0,0\r\nLOGIN:\r\n\r\n\r\n5,0,0,0,0\r\n1;2;3;4;5;\r\n";
    LocalLinesReader longer(longList);
    UR10000Settings few;
    few.Read(longer);
    EXPECT_THAT(few.mathList, testing::Each(testing::Le(2)));
}

TEST_F(URPolls, DeliverTheScansThatTheRecorderHasInItsByteOrder)
{
    Prepare();
    EXPECT_THAT(device().channelNames, ElementsAre("01", "02", "0A", "0B"));
    EXPECT_EQ(device().channelInfo[0].unit + device().channelInfo[1].unit, u"°CSkip");
    const char* const expected = "12.5:0021 (4) -2 (2):0005";

    ASSERT_EQ(Poll("FD 1,01,0B", Block(BigEndian, "0001", Scan(9, Values))), DEV_STATUS_DONE);
    EXPECT_EQ(ValuesOf(device(), 0), expected);
    EXPECT_EQ(GetScanTime(GetScanRecord(device(), 0)), MakeTimeValue({24, 12, 2024, 13, 5, 9, 0.5}));

    device().catchUpSpan = 1;
    const QByteArray two = Scan(8, SwappedValues) + Scan(9, SwappedValues);
    ASSERT_EQ(Poll("FF GETNEW,01,0B,8", Block(LittleEndian, "0200", two)), DEV_STATUS_DONE);
    EXPECT_EQ(device().scanCount, 2);
    EXPECT_EQ(ValuesOf(device(), 1), expected);

    device().catchUpSpan = 0.05;
    EXPECT_EQ(Poll("FF GETNEW,01,0B,1", Block(BigEndian, "0001", Scan(9, Values))), DEV_STATUS_DONE);
    device().catchUpSpan = 100;
    EXPECT_EQ(Poll("FF GETNEW,01,0B,20", Block(BigEndian, "0000", "")), DEV_STATUS_PENDING);
}

TEST_F(URPolls, TakeNoValueFromABadReply)
{
    Prepare();
    device().errorMode = 0;
    device().timeout = 0.1;
    const QByteArray good = Block(BigEndian, "0001", Scan(9, Values));
    const std::pair<const char*, QByteArray> cases[] = {
        {"refused", "E1 201 Not now\r\n"},
        {"short", good.chopped(1)},
        {"more scans than asked for", Block(BigEndian, "0002", Scan(8, Values) + Scan(9, Values))},
        {"no such second", Block(BigEndian, "0001", Scan(99, Values))},
    };
    for (const auto& [name, reply] : cases) {
        SCOPED_TRACE(name);
        EXPECT_TRUE(Eventually([&, &answer = reply] {
            engine.clock.Advance(6);
            recorder.TakeCommands();
            Poll("FD", answer);
            return !recorder.TakeCommands({"FD"}).isEmpty();
        }));
        EXPECT_EQ(device().scanCount, 0);
    }
    const auto returns = [&] {
        return Eventually([&] {
            engine.clock.Advance(6);
            return Poll("FD", good) == DEV_STATUS_DONE;
        });
    };
    EXPECT_TRUE(returns());
    EXPECT_FALSE(TheEngine().channelsUnknown[index]);

    EXPECT_EQ(Poll("FD", cases[0].second), DEV_STATUS_ERROR);
    Edit([](DXRecorder& each) { each.answers["FE 1,01,0B"].replace("^C     ,1", "^C     ,2"); });
    EXPECT_TRUE(returns());
    EXPECT_TRUE(TheEngine().channelsUnknown[index]) << "its readings have another scale now";
}

TEST_F(URPolls, SetAClockThatIsWrongOnceInAnHour)
{
    ChangeSettings([](auto& settings) { settings.devices.autoSetTime = true; });
    Prepare();
    for (const int second : {9, 1, 1}) {
        Poll("FD 1,01,0B", Block(BigEndian, "0001", Scan(second, Values)));
        EXPECT_TRUE(Eventually([this] { return !IsDeviceJobRunning(index); }));
    }
    EXPECT_THAT(recorder.TakeCommands({"SD"}), ElementsAre("SD24/12/24 13:05:10"));
    EXPECT_THAT(LoggedMessageKinds(), ElementsAre(MessageKind::TimeSet));
}

TEST_F(URPolls, ReportARecorderWithMoreChannels)
{
    Connect();
    Settings().mathChannelCount = 1;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(user.shown.join('\n').contains("not correctly configured"));
}

const QByteArray WholeSetup = "UA\r\nEU\r\nSB01\r\nES\r\nSR01,TC,K,-2000,13700\r\nSR02,VOLT,2V,0,2000\r\n"
                              "SR0A,ON,X\r\nSR0B,1-5V,a,b,c,d,2\r\n"
                              "SA01,1,ON,H,1500,\r\nSA02,1,OFF\r\nSA0A,1,OFF\r\nSA0B,1,ON,L,5,\r\n";

class URSetups : public URRig {
protected:
    QByteArrayList SendSetup(const QByteArray& setup, RequestResult part)
    {
        WriteTestFile(TestPath("sent.pul"), setup);
        user.files = {{TestPath("sent.pul")}};
        user.answers = {part};
        recorder.TakeCommands();
        status = Send(DeviceCommandBlock(DEV_CMD_SETUP_RESTORE)).status;
        return recorder.TakeCommands({"PS", "DS1", "SB", "SR", "SC", "XE", "UD", "TL"});
    }

    DeviceStatus status = {};
};

TEST_F(URSetups, AlarmLimitsReachTheRecorderUnlessItHoldsThem)
{
    recorder.setup = WholeSetup;
    Prepare();
    const std::vector<DeviceUpdateInfo> levels =
        SendLevels({Level(0, 0, 150), Level(1, 0, 1.2345f), Level(2, 0, 1), Level(3, 0, 0.07f), Level(0, 1, 1)});
    const auto has = [](DeviceStatus status) { return testing::Field(&DeviceUpdateInfo::status, status); };
    EXPECT_THAT(levels, ElementsAre(has(DEV_STATUS_UNCHANGED), has(DEV_STATUS_CONTINUE), has(DEV_STATUS_EXCEPTION),
                                    has(DEV_STATUS_CONTINUE), has(DEV_STATUS_EXCEPTION)));
    EXPECT_THAT(recorder.TakeCommands({"SA", "UD"}), ElementsAre("SA02,1,ON,H,1235,", "SA0B,1,ON,H,7,", "UD0"));
}

TEST_F(URSetups, GoOutAndBackInTheirPartsWhileTheRecorderRests)
{
    recorder.setup = WholeSetup;
    recorder.state = DXRecorder::Recording | DXRecorder::Computing;
    Connect();
    user.files = {{TestPath("received.pul")}};
    ASSERT_EQ(Send(DeviceCommandBlock(DEV_CMD_SETUP_EXPORT)).status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(ReadTestFile(TestPath("received.pul")), WholeSetup);

    const QByteArray sent = "EU\r\nSB01\r\nES\r\nSC1\r\n";
    EXPECT_THAT(SendSetup(sent, REQ_YES),
                ElementsAre("PS1", "TL1", "DS1", "SB01", "XE STORE", "SC1", "UD0", "TL0", "PS0"));
    EXPECT_EQ(status, DEV_STATUS_CONTINUE);
    EXPECT_THAT(SendSetup("ES\r\nSC1\r\n", REQ_YES), ElementsAre("PS1", "TL1", "SC1", "UD0", "TL0", "PS0"));

    // Nothing to send: the recorder goes on.
    EXPECT_THAT(SendSetup("SC1\r\n", REQ_ALTERNATIVE), IsEmpty());
    EXPECT_EQ(status, DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(user.shown.join('\n').contains("sent.pul"));

    user.cancelAtPercent = 1;
    EXPECT_FALSE(SendSetup(sent, REQ_NO).contains("XE STORE")) << "a part that broke off is not stored";
    user.cancelAtPercent.reset();
    EXPECT_EQ(status, DEV_STATUS_EXCEPTION);
    EXPECT_EQ(recorder.state, DXRecorder::Recording | DXRecorder::Computing);

    Edit([](DXRecorder& each) { each.userLevel = 'U'; });
    EXPECT_THAT(SendSetup(sent, REQ_YES), IsEmpty());
    EXPECT_TRUE(user.shown.join('\n').contains("administrator level"));
}

TEST_F(URSetups, ABasePartCanChangeTheUnitsOfARunningMeasurement)
{
    Prepare();
    Edit([](DXRecorder& each) { each.answers["FE 1,01,0B"].replace("^C", "^F"); });
    SendSetup("EU\r\nSB01\r\nES\r\n", REQ_NO);
    EXPECT_EQ(status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(device().channelInfo[0].unit, "°F");
}

} // namespace
