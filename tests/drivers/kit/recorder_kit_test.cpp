#include "common/format.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/alarm_levels.h"
#include "drivers/kit/recorder/output_commands.h"
#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/last_device_error.h"
#include "support/logged_messages.h"
#include "support/made_up_driver.h"
#include "support/test_engine.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using Kind = RecorderReply::Kind;

namespace {

TEST(RecorderBlocks, AreJudgedAndReadWithinTheirBounds)
{
    using enum RecorderBlockState;
    const QByteArray block = "EB\r\n" + QByteArray::fromHex("0000000a 45 0c 1f 17 3b 3a 01f4 3412");
    for (qsizetype size = 0; size < block.size(); ++size)
        EXPECT_EQ(JudgeRecorderBlock(block.first(size), 100), Incomplete);
    EXPECT_EQ(JudgeRecorderBlock(block, 18), Complete);
    EXPECT_EQ(JudgeRecorderBlock(block, 17), Garbled);
    EXPECT_EQ(JudgeRecorderBlock("E1 2\r\n", 100), Refused);
    EXPECT_EQ(JudgeRecorderBlock("EA", 100), Garbled);

    RecorderBlockReader reader(block, RecorderBlockReader::OrderOf('\x81'));
    reader.Skip(RecorderBlockHeadSize);
    EXPECT_EQ(reader.GetTime(), MakeTimeValue({31, 12, 2069, 23, 59, 58, 0.5}));
    EXPECT_EQ(reader.Get<std::int16_t>(), 0x1234);
    EXPECT_TRUE(reader);
    EXPECT_EQ(reader.Get<std::int32_t>(), 0);
    EXPECT_FALSE(reader);
    EXPECT_FALSE(RecorderBlockReader(QByteArray::fromHex("18021e0000000000")).GetTime());

    EXPECT_EQ(MakeAlarmWord(1, 0, 0x15, 7), 0x5301);
    EXPECT_EQ(MapAlarmNibbles(0x0621), 0x0421);
    EXPECT_THAT((std::array{RecorderValueStatus16(0x7FFE), RecorderValueStatus16(0x7FFF), RecorderValueStatus16(0x8001),
                            RecorderValueStatus32(0x80058005), RecorderValueStatus32(0x80058006)}),
                ElementsAre(ValueStatus::Valid, ValueStatus::Overflow, ValueStatus::Underflow, ValueStatus::Error,
                            ValueStatus::Valid));
    EXPECT_THAT((std::array{CountScansInSpan(0.3, 0.1, 20), CountScansInSpan(0.01, 1, 20),
                            CountScansInSpan(1e30, 1, 20), CountScansInSpan(1, 0, 20)}),
                ElementsAre(3, 1, 20, 1));
}

class RecorderKit : public testing::Test {
protected:
    RecorderKit()
    {
        peer.Serve([this](const QByteArray& request) {
            const std::scoped_lock lock(mutex);
            return answers.value(request.trimmed(), "E1 001 Unknown\r\n");
        });
    }
    ~RecorderKit() override { FinishDeviceJob(index); }

    void Answers(const QMap<QByteArray, QByteArray>& table)
    {
        const std::scoped_lock lock(mutex);
        answers = table;
    }

    TestEngine engine;
    std::mutex mutex;
    QMap<QByteArray, QByteArray> answers;
    TcpPeer peer;
    MadeUpDriver& driver = MadeUpDriver::Register();
    const int index = WireToTcp(engine.devices.Add(MadeUpDriver::Type), peer);
};

TEST_F(RecorderKit, AnAnswerIsCompleteWithItsLastLine)
{
    const std::tuple<QByteArray, Kind, QByteArrayList> cases[] = {
        {"E0\r\n", Kind::Accepted, {"E0"}},
        {"E1 401 Input password\r\n", Kind::Refused, {"E1 401 Input password"}},
        {"EA\r\nENTRY\r\nE1\r\nEN\r\n", Kind::List, {"ENTRY", "E1"}},
        {"XV1s\n", Kind::Other, {"XV1s"}},
        {"EA\r\nENTRY\r\n", Kind::None, {}},
        {"EA\r\nok\r\n\x01\x02\n", Kind::None, {}},
    };
    const OpenedDevice opened(index);
    for (const auto& [bytes, kind, lines] : cases) {
        SetDeviceTimeout(index, kind == Kind::None ? ShortTimeout : LongTimeout);
        Answers({{"ask", bytes}});
        const RecorderReply reply = AskRecorder(index, "ask");
        EXPECT_EQ(reply.kind, kind) << bytes.constData();
        EXPECT_EQ(reply.lines, lines);
    }
    EXPECT_EQ(CleanCommandText("a;b\r\nPS1,'", ","), "a b  PS1 '");
}

TEST_F(RecorderKit, LogsInAndLearnsTheUserLevel)
{
    Answers({{"greet", "E1 400\r\n"},
             {"admin", "E1 401\r\n"},
             {"right", "E0\r\n"},
             {"IS 0", "EA\r\n0\r\nEN\r\n"},
             {"FU 0", "EA\r\nE A admin\r\nEN\r\n"}});
    RecorderLogin login{"admin", "wrong"};
    RecorderUserLevel level = RecorderUserLevel::Unknown;
    driver.on[DEV_CMD_LOGIN] = [&](const DriverCall& call) {
        StringToDevice(index, "greet\n");
        return LogInToRecorder(call, login);
    };
    driver.on[DEV_CMD_TEST_DEVICE] = [&](const DriverCall& call) { return TestRecorder(call, &level); };
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_REFUSED);
    EXPECT_EQ(LastDeviceError(), "E1 001 Unknown");
    login.password = "right";
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(level, RecorderUserLevel::Administrator);
}

TEST_F(RecorderKit, AnExactReadTakesNoPart)
{
    const QByteArray block = "EB\r\n" + QByteArray::fromHex("00020000") + QByteArray(0x20000, 'x');
    Answers({{"whole", block}, {"cut", block.first(20)}});
    const OpenedDevice opened(index);
    StringToDevice(index, "whole\n");
    EXPECT_EQ(ReadRecorderBlock(index, block.size()), block);
    SetDeviceTimeout(index, ShortTimeout);
    StringToDevice(index, "cut\n");
    EXPECT_FALSE(ReadRecorderBlock(index, block.size()));
}

TEST_F(RecorderKit, SetsTheClockAtMostOnceAnHourAndBesideTheMeasurement)
{
    Answers({{"SD?", "EA\r\nSD24/12/24,13:00:00\r\nEN\r\n"}, {"SD24/12/24,13:05:10", "E0\r\n"}});
    engine.clock.Set(2024, 12, 24, 13, 5, 9);
    driver.on[DEV_CMD_SET_CLOCK] = [](const DriverCall& call) {
        return SetClockWhenDue(call, [](const DriverCall& job, bool, const std::stop_token&) {
            return IsRecorderClockOff(job.index, "SD?", 4) == true &&
                   AskRecorder(job.index, MakeClockCommand(',')).IsAccepted();
        });
    };
    ASSERT_EQ(OpenDevice(index, OpenForMeasurement), OpenResult::Ok);
    for (const int seconds : {0, 3500, 200}) {
        engine.clock.Advance(seconds);
        SendDeviceCommand(DEV_CMD_SET_CLOCK, index);
        ASSERT_TRUE(Eventually([this] { return !IsDeviceJobRunning(index); }));
    }
    EXPECT_EQ(peer.Received(), "SD?\r\nSD24/12/24,13:05:10\r\nSD?\r\nSD24/12/24,14:06:50\r\n");
    EXPECT_THAT(LoggedMessageKinds(), ElementsAre(MessageKind::TimeSet)) << "the second was refused";
}

TEST_F(RecorderKit, SendsOnlyTheAlarmLevelsThatDiffer)
{
    struct Protocol : AlarmLevelProtocol {
        std::optional<int> ReadLevel(const DriverCall&, DeviceUpdateInfo& level) override
        {
            level.deviceOn = true;
            level.deviceTypeText = "H";
            level.deviceLimit = 29 / 100.0f;
            return 2;
        }
        RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) override
        {
            return rawLimit == 900
                       ? RecorderReply()
                       : AskRecorder(call.index, FormatBytes("SA%02s,%s,%d", "1", level.typeText, rawLimit));
        }
    };
    Answers({{"SA01,L,29", "E0\r\n"}});
    std::vector<DeviceUpdateInfo> levels;
    for (const auto& [type, limit] : {std::pair(9, 0.291f), {10, 0.29f}, {0, 5}, {6, 1}, {0, 9}, {0, 0.29f}}) {
        DeviceUpdateInfo& level = levels.emplace_back();
        std::tie(level.on, level.alarmType, level.limit) = std::tuple(true, type, limit);
    }
    DeviceCommandBlock block;
    block.deviceUpdates = &levels;
    Protocol().SendAlarmLevels({index, GetDevice(index), block});
    const auto has = [](DeviceStatus status) { return testing::Field(&DeviceUpdateInfo::status, status); };
    EXPECT_THAT(levels, ElementsAre(has(DEV_STATUS_UNCHANGED), has(DEV_STATUS_CONTINUE), has(DEV_STATUS_EXCEPTION),
                                    has(DEV_STATUS_EXCEPTION), has(DEV_STATUS_ERROR), has(DEV_STATUS_ERROR)));
    EXPECT_EQ(levels[2].message, "E1 001 Unknown");
    EXPECT_EQ(peer.Received(), "SA01,L,29\r\nSA01,H,500\r\n");
}

TEST_F(RecorderKit, ResendsAnOutputTwiceAndThenFailsItsJob)
{
    struct Writer : OutputCommandWriter {
        QByteArray TakeCommand(const DriverCall&, DeviceOutputInfo& job) override
        {
            const AnalogOutputItem* item = CurrentAnalogItem(job);
            return item ? (++job.position, FormatBytes("SP%g", item->value)) : QByteArray();
        }
    } writer;
    Answers({{"SP1", "E0\r\n"}, {"SP3", ""}});
    ASSERT_EQ(OpenDevice(index, OpenForMeasurement), OpenResult::Ok);
    const auto write = [&](std::vector<AnalogOutputItem> items, double secondsPerStep) {
        DeviceOutputInfo job;
        job.analog = std::move(items);
        DeviceCommandBlock block;
        OutputProgress progress = OutputProgress::Running;
        Eventually([&] {
            engine.clock.Advance(secondsPerStep);
            return (progress = writer.Step({index, GetDevice(index), block}, job)) != OutputProgress::Running;
        });
        return progress;
    };
    const auto item = [](float value, ValueStatus status = {}) { return AnalogOutputItem{0, 0, 0, value, status, {}}; };
    EXPECT_EQ(write({item(7, ValueStatus::Error), item(1)}, 0), OutputProgress::Finished);
    EXPECT_EQ(write({item(2), item(1)}, 0), OutputProgress::Refused);
    EXPECT_EQ(write({item(3), item(1)}, 4), OutputProgress::Failed);
    EXPECT_TRUE(Eventually([this] { return peer.Received().simplified() == "SP1 SP2 SP2 SP2 SP1 SP3 SP3 SP3"; }));
    EXPECT_FALSE(GetDevice(index).selected);
}

} // namespace
