#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "dx_rig.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/scan/time_base.h"
#include "support/data_file_decoder.h"
#include "support/summer_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

TEST(DXSettings, SurviveTheirLinesAndReadTheOlderForm)
{
    DXSettingsInfo settings(DeviceType::CX2000);
    settings.mathCount = 12;
    settings.userName = "Müller";
    settings.userId = "7";
    settings.password = "geheim";
    settings.commInputUse[29] = CommInputUse::AnalogOutput;
    settings.options = DXOption::SetClockWhileRecording;
    settings.loopCount = 6;
    LocalLinesWriter writer;
    settings.Write(writer);
    EXPECT_FALSE(writer.Bytes().contains("geheim"));
    DXSettingsInfo copy(DeviceType::CX2000);
    LocalLinesReader reader(writer.Bytes());
    copy.Read(reader);
    EXPECT_EQ(copy.userName + copy.userId + copy.password, "Müller7geheim");
    EXPECT_EQ(copy.commInputUse, settings.commInputUse);
    EXPECT_EQ(copy.options, settings.options);
    EXPECT_EQ(copy.EntryCount(), settings.EntryCount());

    const QByteArray older = "4,0,0,0,0\r\nbfpms\r\nce\r\n3,1,0,0,0\r\n1;2;0;\r\n\r\n\r\n";
    LocalLinesReader olderReader(older);
    DXSettingsInfo old(DeviceType::DX100);
    old.Read(olderReader);
    EXPECT_EQ(old.userName + old.password + old.userId, "adminab");
    EXPECT_EQ(old.commInputUse[1], CommInputUse::AnalogOutput);
}

class DXPolls : public DXRig {
protected:
    void Scan(const CProject& project, int count)
    {
        for (const int wanted = project.run.scanCount + count; project.run.scanCount < wanted;) {
            engine.Run(0.05, 0.05);
            // The clock must not outrun a recorder that is there.
            const auto isAsked = [this] { return device().pollStart || IsDeviceJobRunning(index); };
            for (int step = 0; step < 500 && isAsked() && IsNetDeviceConnected(index); ++step) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                engine.Pass();
            }
        }
    }

    void RecordWithGap(CProject& project)
    {
        Scan(project, 5);
        peer.Vanish();
        Scan(project, 30);
        peer.Return();
        recorder.Serve(peer);
        Scan(project, 20);
        engine.Stop(project);
    }
};

TEST_F(DXPolls, DeliverTheValuesStatusesAlarmsAndTimesOfEveryModel)
{
    using Channel = DXRecorder::Channel;
    const std::vector<Channel> measuring = {
        {.number = 1, .raw = 125},
        {.number = 2, .alarms = 0x0021, .raw = -5},
        {.number = 3, .decimals = 7, .raw = 0x7FFF},
        {.number = 4, .raw = 0x8002},
        {.number = 5, .skipped = true, .raw = 5},
        {.number = 6, .range = "6VLog,0,6000,-2,4", .raw = 3000},
    };
    const std::tuple<const char*, int, bool, const char*> cases[] = {
        {"DX2000", 101, false, "12.5 -0.5:0021 (2) (4) (4) 10 -100000:0005"},
        {"MV200", 31, true, "12.5 -0.5:0021 (2) (4) (4) 0.0794328 -100000:0005"},
        {"CX2000", 31, false, "12.5 -0.5:0021 (2) (4) (4) 0.0794328 -100000:0005"},
    };
    for (const auto& [model, computed, littleEndian, expected] : cases) {
        SCOPED_TRACE(model);
        recorder.model = model;
        recorder.littleEndian = littleEndian;
        recorder.channels = measuring;
        recorder.channels.push_back({.number = computed, .decimals = 2, .alarms = 0x0009, .raw = -10000000});
        Prepare();
        ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        EXPECT_EQ(ValuesOf(device(), 0), expected);
        EXPECT_EQ(device().serial, IsLargeDX(device().type) ? "S5X001" : "77A9");
        EXPECT_NEAR(GetScanTime(GetScanRecord(device(), 0)), GetLocalTimeSeconds(), 1.5);
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        peer.StopServing();
    }
}

TEST_F(DXPolls, AskForAsManyScansAsAreDue)
{
    recorder.model = "DX1000";
    Prepare();
    const std::pair<double, int> cases[] = {{0, 1}, {0.4, 1}, {3.5, 3}, {400, 20}};
    for (const auto& [span, scans] : cases) {
        device().catchUpSpan = span;
        ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        EXPECT_EQ(device().scanCount, scans);
    }
    EXPECT_THAT(recorder.TakeCommands({"FD", "FF"}),
                ElementsAre("FD 1,1,101", "FF GET,1,101,1", "FF GET,1,101,3", "FF GET,1,101,20"));
    const auto last = static_cast<std::int64_t>(GetScanTime(GetScanRecord(device(), 19)));
    EXPECT_EQ(GetScanTime(GetScanRecord(device(), 0)), last - 19);
    EXPECT_EQ(GetScanValue(GetScanRecord(device(), 19), 0).value, DXRecorder::RawAt(last) / 10.0f);
}

TEST_F(DXPolls, TakeNoValueFromABadReply)
{
    Prepare();
    device().retries = 0;
    const QByteArray head = QByteArray::fromHex("4542 0d0a 00000028 00000000 0001 0000 180c180d0509 0000 0000");
    const QByteArray good = head + QByteArray::fromHex("40400000 0001 40400000 0002 40400000 00000003 0000");
    const auto changed = [&good](qsizetype at, char byte) { return QByteArray(good).replace(at, 1, &byte, 1); };
    const std::pair<const char*, QByteArray> cases[] = {
        {"refused", "E1 201 Not now\r\n"},
        {"short", good.first(30)},
        {"longer than it may be", changed(7, '\x7f')},
        {"shorter than its scans", changed(7, '\x20')},
        {"two scans in place of one", changed(13, '\2')},
        {"no such month", changed(17, '\x0d')},
        {"garbage", QByteArray("EB\xff\xff\xff\xff\xff\xff").repeated(9)},
    };
    for (const auto& [name, reply] : cases) {
        SCOPED_TRACE(name);
        Edit([&](DXRecorder& each) { each.answers["FD"] = reply; });
        // The connection is made anew behind each.
        EXPECT_TRUE(Eventually([this] {
            engine.clock.Advance(6);
            PollDevice(index);
            return !recorder.TakeCommands({"FD"}).isEmpty();
        }));
        EXPECT_EQ(device().scanCount, 0);
    }
    Edit([&](DXRecorder& each) { each.answers["FD"] = good; });
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(6);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_EQ(ValuesOf(device(), 0), "0.1 0.2 0.3");
}

/// The recording lacks no second, and holds none twice.
TEST_F(DXPolls, AGapIsFilledFromTheRecordersMemoryOnlyWhenTheOptionIsOn)
{
    recorder.model = "DX200";
    recorder.channels = {{1}, {2}, {31}};
    Connect();
    ScriptedDevice& neighbour = engine.devices.AddScripted(1);
    for (const bool fillsGaps : {false, true}) {
        SCOPED_TRACE(fillsGaps);
        ChangeSettings([=](auto& settings) { settings.gapFilling.afterReconnect = fillsGaps; });
        const auto project = engine.MakeProject(index, fillsGaps ? "Filled" : "Open");
        AddDeviceChannels(*project, neighbour.Index());
        ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
        RecordWithGap(*project);

        const DecodedFile file = DataFileDecoder({.channels = 4}).Decode(ReadTestFile(project->files.dataFile));
        int missing = 0;
        double last = 0;
        for (const DecodedBlock& block : file.blocks) {
            EXPECT_GT(block.time, last);
            last = block.time;
            EXPECT_EQ(block.values[3]->status, 0);
            if (block.values[0]->status != 0)
                ++missing;
            else
                EXPECT_NEAR(block.values[0]->value, DXRecorder::RawAt(std::int64_t(block.time)) / 10.0, 0.11);
        }
        EXPECT_EQ(file.fault, "");
        EXPECT_GT(file.blocks.size(), 50u);
        EXPECT_EQ(missing > 25, !fillsGaps) << missing;
        EXPECT_EQ(missing == 0, fillsGaps) << missing;
    }
}

/// The other devices' scans do not wait for a slow first answer.
TEST_F(DXPolls, TheScansBetweenARecoveryAndTheFirstAnswerAreFilledToo)
{
    Connect();
    device().timeout = 1;
    const auto project = engine.MakeProject(index);
    AddDeviceChannels(*project, engine.devices.AddScripted(1).Index());
    SetScanInterval(*project, 0.1);
    ASSERT_EQ(engine.Start(*project), StartResult::Started);
    const auto record = [this](double seconds, bool answers) {
        for (double past = 0; past < seconds;) {
            const double step = IsDeviceJobRunning(index) ? 0 : answers ? 0.1 : 0.02;
            engine.clock.Advance(step);
            past += step;
            int turns = 0;
            do {
                engine.Pass();
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            } while (answers && device().pollStart && ++turns < 50);
        }
    };
    record(1, true);
    peer.StopServing();
    record(8, false);
    bool isFilled = false;
    std::atomic<bool> isHeldBack = false;
    QByteArray answer;
    peer.Serve([&](const QByteArray& request) {
        isFilled |= request.startsWith("FF");
        if (!isFilled || !request.startsWith("FD") || isHeldBack)
            return recorder.Respond(request);
        answer = recorder.Respond(request);
        isHeldBack = true;
        return QByteArray();
    });
    for (int step = 0; step < 10000 && !isHeldBack; ++step)
        record(0.02, false);
    ASSERT_TRUE(isHeldBack);
    record(1, false);
    peer.Write(answer);
    record(40, true);
    engine.Stop(*project);
    const DecodedFile file = DataFileDecoder({.channels = 4}).Decode(ReadTestFile(project->files.dataFile));
    ASSERT_GE(file.blocks.size(), 500u);
    for (const DecodedBlock& block : file.blocks)
        EXPECT_EQ(block.values[0]->status, 0) << block.time - file.blocks[0].time;
}

TEST_F(DXPolls, AfterAnOutageInWhichItsRangesWereChangedNoReadingHasTheOldScale)
{
    const DXRecorder::Channel logarithmic{.number = 1, .range = "6VLog,0,6000,-2,4"};
    const DXRecorder::Channel cases[][2] = {
        {{.number = 1}, {.number = 1, .decimals = 3}},
        {logarithmic, {.number = 1, .range = "6VLog,0,6000,-4,4"}},
    };
    recorder.channels = {{1}, {2}};
    Connect();
    for (const auto& [before, after] : cases) {
        SCOPED_TRACE(after.range.toStdString());
        Edit([&](DXRecorder& each) { each.channels[0] = before; });
        const auto project = engine.MakeProject(index, Format("After %d", after.decimals));
        ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
        Edit([&](DXRecorder& each) { each.channels[0] = after; });
        RecordWithGap(*project);
        const DecodedFile file = DataFileDecoder({.channels = 2}).Decode(ReadTestFile(project->files.dataFile));
        ASSERT_GT(file.blocks.size(), 50u);
        EXPECT_EQ(file.blocks.front().values[0]->status, 0);
        EXPECT_EQ(file.blocks.back().values[0]->status, 4);
    }
}

TEST_F(DXPolls, AfterASuspensionInWhichItsRangesWereChangedNoReadingHasTheOldScale)
{
    recorder.channels = {{1}, {2}};
    Connect();
    Settings().commInputUse[2] = CommInputUse::DigitalOutput;
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    for (const int decimals : {1, 3}) {
        Scan(*project, 3);
        EXPECT_TRUE(project->channels[0].run.current.IsValid());
        ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
        Scan(*project, 3);
        Edit([=](DXRecorder& each) { each.channels[0].decimals = decimals; });
        SetDigitalOutputByName(device().name + ": CI03", decimals == 3); // waits, and is written first
        SetDigitalOutputs();
        ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    }
    Scan(*project, 3);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());
}

TEST_F(DXPolls, ARangeThatIsChangedBetweenTwoScansLeavesNoReadingWithTheOldScale)
{
    const DXRecorder::Channel logarithmic{.number = 1, .range = "6VLog,0,6000,-2,4"};
    const struct {
        DXRecorder::Channel before, after;
        QMap<QByteArray, QByteArray> answers = {};
    } cases[] = {
        {{.number = 1}, {.number = 1, .decimals = 3}},
        {logarithmic, {.number = 1, .range = "6VLog,0,6000,-4,4"}},
        {logarithmic, {.number = 1}},
        {{.number = 1}, {.number = 1, .decimals = 3}, {{"FE 1", "E1 300 Not now\r\n"}}},
        {logarithmic, logarithmic, {{"SR 1", "E1 300 Not now\r\n"}}},
    };
    recorder.channels = {{1}, {2}};
    Connect();
    for (int number = 0; const auto& [before, after, answers] : cases) {
        SCOPED_TRACE(++number);
        Edit([&](DXRecorder& each) { each.answers = {}, each.channels[0] = before; });
        const auto project = engine.MakeProject(index, Format("Range %d", number));
        ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
        Edit([&](DXRecorder& each) { each.answers = answers; });
        Scan(*project, 3);
        EXPECT_TRUE(project->channels[0].run.current.IsValid());
        Edit([&](DXRecorder& each) { each.channels[0] = after; });
        const double start = GetLocalTimeSeconds();
        Scan(*project, 12);
        EXPECT_EQ(project->channels[0].run.current.IsValid(), !answers.isEmpty());
        EXPECT_NEAR(GetLocalTimeSeconds() - start, 12, 0.5) << "a scan was lost";
        engine.Stop(*project);
    }
}

TEST_F(DXPolls, ChannelsThatAreReadAgainAmidTheQuestionsAboutThemAreComparedAsTheyAreNow)
{
    recorder.channels = {{1}, {2}, {3}};
    Connect();
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const std::vector<DXRecorder::Channel> changes[] = {{{1}, {2}, {.number = 3, .decimals = 3}}, {{1}}};
    for (const std::vector<DXRecorder::Channel>& changed : changes) {
        SCOPED_TRACE(changed.size());
        Edit([](DXRecorder& each) { each.answers = {{"SR 3", ""}}; });
        Scan(*project, 15);
        Edit([&](DXRecorder& each) { each.answers = {}, each.channels = changed; });
        QueryDeviceInfo(index);
        Scan(*project, 65);
        EXPECT_TRUE(project->channels[0].run.current.IsValid());
        EXPECT_THAT(LoggedMessageKinds(), IsEmpty());
    }
}

TEST_F(DXPolls, AGapInWhichSummerTimeEndsIsFilledOnBothSides)
{
    const SummerClock clock(engine.clock);
    engine.clock.Set(SummerClock::End - 15);
    recorder.model = "DX200";
    recorder.channels = {{1}, {2}, {31}};
    Connect();
    const auto project = engine.MakeProject(index);
    AddDeviceChannels(*project, engine.devices.AddScripted(1).Index());
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    RecordWithGap(*project);
    const DecodedFile file = DataFileDecoder({.channels = 4}).Decode(ReadTestFile(project->files.dataFile));
    EXPECT_GT(file.blocks.size(), 50u);
    for (const DecodedBlock& block : file.blocks)
        EXPECT_EQ(block.values[0]->status, 0) << FormatDateTime(block.time).toStdString();
}

TEST_F(DXPolls, LogInAsEachModelAsksFor)
{
    struct Case {
        const char* model;
        QList<std::pair<QByteArray, QByteArray>> prompts;
        DeviceStatus status = DEV_STATUS_CONTINUE;
        bool secure = false;
    };
    const Case cases[] = {
        {"DX1000", {{"E1 402 Name", "joe"}, {"E1 401 Password", "secret"}}},
        {"DX100P",
         {{"E1 402 Mode", "monitor"}, {"E1 400", "joe"}, {"E1 405", "id7"}, {"E1 401", "secret"}},
         DEV_STATUS_CONTINUE,
         true},
        {"DX2000", {{"E1 406 Mode", "monitor"}, {"E1 400", "joe"}, {"E1 401", "secret"}}, DEV_STATUS_CONTINUE, true},
        {"DX200", {{"E1 421 Full", ""}}, DEV_STATUS_REFUSED},
        {"DX200", {{"E1 400", "joe"}, {"E1 401", "other"}}, DEV_STATUS_REFUSED},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.model);
        recorder.model = each.model;
        recorder.prompts = each.prompts;
        Connect();
        Settings().userName = "joe";
        Settings().userId = "id7";
        Settings().password = "secret";
        Settings().administrator = false;
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), each.status);
        EXPECT_EQ(Settings().administrator, each.status == DEV_STATUS_CONTINUE);
        EXPECT_EQ(Settings().secureLogin, each.secure);
        peer.StopServing();
    }
    EXPECT_EQ(LastDeviceError(), "E1 404 Refused");
}

TEST_F(DXPolls, DescribeTheChannelsAndLowerWhatTheRecorderLacks)
{
    recorder.channels = {{.number = 1, .unit = "^C", .decimals = 3}, {.number = 2, .unit = "\xE3V", .skipped = true}};
    Connect();
    device().channels = 20;
    Settings().mathCount = 60;
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    EXPECT_EQ(device().channelNames.size(), 80);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    EXPECT_THAT(device().channelNames, ElementsAre("1", "2"));
    EXPECT_EQ(device().channelInfo[0].unit + device().channelInfo[1].unit, u"°CSkip");
    EXPECT_EQ(device().channelInfo[0].factor, 1000);
    EXPECT_EQ(device().serial, "S5X001");

    // A channel more than the user has configured.
    Edit([](DXRecorder& each) {
        each.channels = {{1}, {2}, {3}}, each.answers["_C"] = "MODEL\r\nDX2000\r\nCH:\r\nANALOG 2\r\nEND\r\n";
    });
    Edit([](DXRecorder& each) {
        each.answers["FE 1"] = "EA\r\n" + QByteArray("  001V      ,1\r\n").repeated(3) + "EN\r\n";
    });
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(user.shown.join('\n').contains("not correctly configured"));
}

} // namespace
