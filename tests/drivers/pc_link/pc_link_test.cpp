#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"
#include "support/data_file_decoder.h"
#include "support/range_change.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

#include <map>

using testing::Contains;
using testing::ElementsAre;

namespace {

/// Plays a controller from the description of the protocol. It is silent to what it does not know.
struct Controller {
    QByteArray model = "UT350";
    int station = 5;
    bool wantsChecksum = false;
    bool isSilentWithout = false; ///< Else it refuses a frame without checksum.
    std::map<int, int> registers = {{1202, 1}, {1206, 1}, {2, 0}, {3, 235}, {301, 0xFFCE}};
    QByteArray forced; ///< Replaces the answers to reads.
    QByteArrayList commands;
    std::mutex mutex;

    static QByteArray Hex(int number, int digits)
    {
        return QByteArray::number(number, 16).toUpper().rightJustified(digits, '0');
    }
    static int Sum(const QByteArray& text)
    {
        int sum = 0;
        for (const char each : text)
            sum += static_cast<unsigned char>(each);
        return sum % 256;
    }

    QByteArray Answer(const QByteArray& frame)
    {
        const std::scoped_lock lock(mutex);
        if (!frame.startsWith('\x02') || !frame.endsWith("\x03\r"))
            return {};
        QByteArray body = frame.mid(1, frame.size() - 3);
        const bool isSummed = Hex(Sum(body.chopped(2)), 2) == body.right(2);
        if (isSummed)
            body.chop(2);
        if (!body.startsWith(Hex(station, 2) + "010"))
            return {};
        commands += body.mid(5) + (isSummed ? "+" : "");
        const QByteArray head = Hex(station, 2) + "01";
        if (wantsChecksum != isSummed)
            return isSilentWithout ? QByteArray() : "\x02" + head + "ER4202\x03\r";
        QByteArray reply = head + "OK" + Execute(body.mid(5));
        if (!forced.isEmpty() && body.mid(5).startsWith("WRDD0"))
            return forced;
        return "\x02" + reply + (isSummed ? Hex(Sum(reply), 2) : "") + "\x03\r";
    }

    QByteArray Execute(const QByteArray& command)
    {
        if (command == "INF6")
            return model.leftJustified(9) + "V01";
        const int target = command.mid(4).split(',').front().toInt();
        if (command.startsWith("WWRD")) {
            registers[target] = command.split(',').last().toInt(nullptr, 16);
            return {};
        }
        QByteArray words;
        for (int each = 0; each < command.split(',').last().toInt(); ++each)
            words += Hex(registers[target + each] & 0xFFFF, 4);
        return words;
    }

    QByteArrayList TakeCommands()
    {
        const std::scoped_lock lock(mutex);
        return std::exchange(commands, {});
    }
};

class PCLink : public testing::Test {
protected:
    PCLink()
    {
        line.Serve([this](const QByteArray& frame) { return controller.Answer(frame); }, "\r");
        device.secAddress = 5;
        device.timeout = 0.5;
        device.retries = 0;
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }
    ~PCLink() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Prepare()
    {
        // Dialogues wait in real time; polls are timed by the test's clock, which runs ahead.
        SetDeviceTimeout(index, 0.5);
        device.deviceInfoRead = false;
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
        SetDeviceTimeout(index, LongTimeout);
    }

    /// "23.5 (4)" stands for a value, and for one with that status.
    QString Poll()
    {
        if (PollDevice(index) != DEV_STATUS_DONE)
            return "failed";
        QStringList texts;
        for (int channel = 0; channel < 3; ++channel) {
            const DeviceScanValue value = GetScanValue(GetScanRecord(device, 0), channel);
            texts += value.status == ValueStatus::Valid ? QString::number(value.value)
                                                        : QString("(%1)").arg(static_cast<int>(value.status));
        }
        return texts.join(' ');
    }

    DeviceStatus WriteSetPoint(int number, double value)
    {
        DeviceCommandBlock block(DEV_CMD_WRITE_SET_POINT, index);
        block.parameter = number;
        block.value = value;
        ProcessDeviceCommand(nullptr, block);
        return block.status;
    }

    TestEngine engine;
    Controller controller;
    PtyPeer line{9};
    const int index = WireToCom(engine.devices.Add(DeviceType::GSCTRL), 9);
    DeviceInterfaceData& device = GetDevice(index);
};

TEST_F(PCLink, ASingleLoopGivesItsValueAndSetPoint)
{
    Prepare();
    EXPECT_EQ(device.channelNames, (QStringList{"PV1", "PV2", "SP1"}));
    EXPECT_EQ(device.channelInfo[2].unit, "°C");
    EXPECT_FALSE(device.channelInfo[1].used);
    controller.TakeCommands();
    EXPECT_EQ(Poll(), "23.5 (4) -5");
    EXPECT_THAT(controller.TakeCommands(), ElementsAre("WRDD0002,02", "WRDD0301,01"));
}

TEST_F(PCLink, TwoLoopsBehindChecksumsAreFoundAlsoWhenTheControllerIsSilentWithout)
{
    controller.model = "UT750";
    controller.wantsChecksum = true;
    controller.registers = {{1230, 0}, {1231, 2},  {1234, 5}, {1235, 0}, {2, 0},
                            {3, 1234}, {18, 0x10}, {19, 9},   {301, 50}};
    for (const bool silent : {true, false}) {
        controller.isSilentWithout = silent;
        Prepare();
        EXPECT_EQ(Poll(), "12.34 (2) 0.5");
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    }
    EXPECT_EQ(device.channelInfo[1].unit, "°F");
    EXPECT_EQ(WriteSetPoint(1, -2.675), DEV_STATUS_CONTINUE);
    EXPECT_EQ(controller.registers[326], 0xFEF4) << "-268, rounded";
}

TEST_F(PCLink, ABadAnswerIsNoValue)
{
    Prepare();
    const QByteArrayList answers = {"\x02"
                                    "0501OK\x03\r",
                                    "\x02"
                                    "0501ER4202\x03\r",
                                    "\x02"
                                    "0501OK00zz00EB\x03\r",
                                    "\x02"
                                    "0501OK000000EB00EB00EB\x03\r"};
    for (const QByteArray& answer : answers) {
        SCOPED_TRACE(answer.toStdString());
        controller.forced = answer;
        EXPECT_EQ(Poll(), "(1) (4) (1)");
    }
    // The last is another controller's.
    for (const QByteArray& line : {QByteArray("\r"), QByteArray("0501OK000000EB\x03\r"), QByteArray(300, 'x'),
                                   QByteArray("\x02"
                                              "0601OK000000EB\x03\r")}) {
        SCOPED_TRACE(line.toStdString());
        controller.forced = line;
        EXPECT_EQ(Poll(), "failed");
        engine.clock.Advance(3);
    }
    controller.forced.clear();
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(3);
        return Poll() == "23.5 (4) -5";
    }));
}

TEST_F(PCLink, SetPointsAreWrittenRoundedOrNotAtAll)
{
    EXPECT_EQ(WriteSetPoint(0, 12.5), DEV_STATUS_CONTINUE);
    EXPECT_EQ(controller.registers[301], 0x7D);
    EXPECT_THAT(controller.TakeCommands(), Contains("WWRD0301,01,007D"));
    EXPECT_EQ(WriteSetPoint(0, 4000), DEV_STATUS_ERROR);
    EXPECT_EQ(WriteSetPoint(-1, 1), DEV_STATUS_ERROR);
    EXPECT_EQ(WriteSetPoint(99, 1), DEV_STATUS_ERROR);
    controller.station = 6;
    EXPECT_EQ(WriteSetPoint(0, 1), DEV_STATUS_ERROR);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_ERROR);
    EXPECT_EQ(LastDeviceError(), "Timeout error!");
}

TEST_F(PCLink, ARecordingHoldsItsValues)
{
    UseTestFolderForProgram();
    ScriptedPrompts user;
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    EXPECT_TRUE(Eventually([&] {
        engine.Run(0.05, 0.05);
        return project->run.scanCount > 5;
    }));
    engine.Stop(*project);
    const DecodedFile file = DataFileDecoder({.channels = 3}).Decode(ReadTestFile(project->files.dataFile));
    EXPECT_EQ(file.fault, "");
    ASSERT_GT(file.blocks.size(), 4u);
    EXPECT_THAT(file.blocks[3].values, ElementsAre(DecodedValue{0, 23.5f}, testing::_, DecodedValue{0, -5.0f}));
    EXPECT_EQ(file.blocks[3].values[1]->status, 4);
}

TEST_F(PCLink, AnotherDecimalPointLeavesNoWrongValueAfterTheCheckWhichCostsNoScan)
{
    UseTestFolderForProgram();
    ScriptedPrompts user;
    const RangeChange change(engine, index, [this] {
        const std::scoped_lock lock(controller.mutex);
        controller.registers[1206] = 2;
    });
    EXPECT_EQ(change.lostValues, 0);
    EXPECT_EQ(change.valuesBehindCheck, 0) << change.valuesBeforeCheck;
}

TEST_F(PCLink, AfterAnOutageInWhichItsDecimalsWereChangedNoReadingHasTheOldScale)
{
    UseTestFolderForProgram();
    ScriptedPrompts user;
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const auto reachesValue = [&](bool valid) {
        return Eventually([&] {
            engine.Run(0.05, 0.05);
            return project->run.scanCount > 0 && project->channels[0].run.current.IsValid() == valid;
        });
    };
    for (const int decimals : {1, 0}) {
        EXPECT_TRUE(reachesValue(true));
        {
            const std::scoped_lock lock(controller.mutex);
            controller.station = 6;
        }
        EXPECT_TRUE(reachesValue(false));
        const std::scoped_lock lock(controller.mutex);
        controller.registers[1206] = decimals;
        controller.station = 5;
    }
    controller.TakeCommands();
    EXPECT_TRUE(Eventually([&] {
        engine.Run(0.05, 0.05);
        return controller.TakeCommands().contains("WRDD0002,02");
    }));
    engine.Run(1, 0.05);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

} // namespace
