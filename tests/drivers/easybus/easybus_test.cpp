#include "easybus_rig.h"

#include "common/files/file_listing.h"
#include "common/files/folders.h"
#include "common/time/clock.h"
#include "common/time/time_zone.h"
#include "drivers/easybus/easybus_memory.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/program/settings.h"
#include "platform/wait_turns.h"
#include "support/device_recording.h"
#include "support/range_change.h"
#include "support/scan_texts.h"

#include <QScopeGuard>

using testing::Contains;
using testing::ElementsAre;

namespace {

/// 24.12.2024 13:05:09, counted from 1997.
constexpr quint32 Now = (27 * 365 + 6 + 358) * 86400 + 47109;

TEST(EasybusFrames, CarryValuesInTwoWidths)
{
    EXPECT_EQ(EasybusCheckByte(0, 0), 0xFF);
    EXPECT_EQ(EasybusCheckByte(0x61, 0x62), 0x36);
    EXPECT_EQ(MakeEasybusFrame(1, EasybusCommand::ReadValue).toHex(), "fe003d");
    struct Case {
        const char* data;
        bool isError;
        double value;
    };
    for (const Case& each : {Case{"0102"
                                  "0800",
                                  false, 0},
                             Case{"0102"
                                  "47D0",
                                  false, -4.8},
                             Case{"0102"
                                  "3FE5",
                                  true, 5},
                             Case{"0104"
                                  "7E003039",
                                  false, 1234.5},
                             Case{"0104"
                                  "7DFFFFFF",
                                  false, -0.1}}) {
        const EasybusReply reply(EasybusModule::Frame(QByteArray::fromHex(each.data)));
        const std::optional<EasybusValue> value = EasybusValue::FromReply(reply);
        ASSERT_TRUE(value) << each.data;
        EXPECT_EQ(value->isError, each.isError) << each.data;
        EXPECT_DOUBLE_EQ(value->value, each.value) << each.data;
    }
    EXPECT_FALSE(ToEasybusTime(MakeTimeValue({.day = 31, .month = 12, .year = 1996})));
    EXPECT_EQ(ToEasybusTime(MakeTimeValue({.day = 2, .month = 1, .year = 1997})), 86400u);
}

class Easybus : public EasybusRig {
protected:
    QByteArrayList Prepare()
    {
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        module.TakeRequests();
        DeviceCommandBlock block(DEV_CMD_PREPARE_MEASUREMENT, index);
        block.setClock = true;
        ProcessDeviceCommand(nullptr, block);
        EXPECT_EQ(block.status, DEV_STATUS_CONTINUE);
        return module.TakeRequests();
    }

    /// The memory of the last `seconds`.
    DeviceStatus Download(int seconds, const char* project = "Log.pro")
    {
        DeviceCommandBlock block(DEV_CMD_DOWNLOAD, index);
        const TimeValue now = GetLocalTimeSeconds();
        block.text = QString("%1\n%2\n%3").arg(TestPath(project)).arg(now - seconds, 0, 'f').arg(now, 0, 'f');
        ProcessDeviceCommand(nullptr, block);
        EXPECT_EQ(block.text.isEmpty(), block.status != DEV_STATUS_CONTINUE);
        return block.status;
    }

    static DecodedFile ReadDownload()
    {
        return DataFileDecoder({.channels = 1}).Decode(ReadTestFile(TestPath("Log.dat")));
    }
};

TEST_F(Easybus, RecordsTheValueOfTheModuleThatWasDetected)
{
    Detect();
    EXPECT_EQ(EasybusDriver::SettingsOf(device).idText, "GMH 3710");
    EXPECT_EQ(RecordDevice(engine, index), "-4.8");
    EXPECT_EQ(device.channelInfo[0].unit, "°C");
    EXPECT_EQ(device.serial, "12345678");
    Edit([](EasybusModule& each) { each.unit = 2; });
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONFIG_DIFFERS);
}

TEST_F(Easybus, AFaultOfTheModuleIsNoValueAndADamagedReplyIsAskedForAgain)
{
    Detect();
    Prepare();
    Edit([](EasybusModule& each) { each.value = QByteArray::fromHex("3FE5"); });
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(GetScanValue(GetScanRecord(device, 0), 0).status, ValueStatus::Error);

    line.Serve(
        [calls = 0](const QByteArray&) mutable {
            QByteArray reply = EasybusModule::Frame(QByteArray::fromHex("010247D0"));
            if (calls++ == 0)
                reply[4] = 0;
            return reply;
        },
        "");
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(1);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_FLOAT_EQ(GetScanValue(GetScanRecord(device, 0), 0).value, -4.8f);
}

TEST_F(Easybus, ALateAnswerOfAnotherModuleOnTheLineIsPassedOver)
{
    Detect();
    const int second = WireToCom(engine.devices.Add(DeviceType::Easybus, 1), ComNumber, InterfaceType::RS422A);
    GetDevice(second).secAddress = 7;
    for (const int each : {index, second}) {
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, each), DEV_STATUS_CONTINUE);
        GetDevice(each).inUse = true;
    }
    line.Serve(
        [](const QByteArray&) {
            return EasybusModule::Frame(QByteArray::fromHex("010247D0")) +
                   EasybusModule::Frame(QByteArray::fromHex("070247D1"));
        },
        "");
    ASSERT_EQ(PollDevice(second), DEV_STATUS_DONE);
    EXPECT_FLOAT_EQ(GetScanValue(GetScanRecord(GetDevice(second), 0), 0).value, -4.7f);
    GetDevice(index).inUse = GetDevice(second).inUse = false;
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, second);
}

TEST_F(Easybus, TheLoggerIsStartedAsItsModeNeedsAndTheClockIsSet)
{
    Detect();
    const QByteArrayList left = Prepare();
    ASSERT_EQ(left.size(), 5);
    EXPECT_THAT(left.first(4), ElementsAre("32:0031", "160:802f", "160:8030", "233"));
    EXPECT_NEAR(module.clock, Now, 3);

    Edit([](EasybusModule& each) { each.configuration = 0x4000; });
    Detect();
    const auto setsTime = testing::Truly([](const QByteArray& request) { return request.startsWith("232:"); });
    EXPECT_THAT(Prepare(), ElementsAre("32:0031", "227:0000", "227:e000", "160:8031", "231", setsTime, "227:c000",
                                       "160:802f", "160:8030", "233"));

    ChangeSettings([](auto& settings) { settings.gapFilling.afterRestartWithoutData = true; });
    EXPECT_THAT(Prepare(), ElementsAre("32:0031", "160:802f", "160:8030", "233")) << "its memory is needed";
}

/// Gaps are filled from its memory, by the times of its clock.
TEST_F(Easybus, TheClockOfALoggerIsSetDailyUnlessItIsSilent)
{
    Detect();
    Prepare();
    engine.clock.Advance(SecondsPerDay + 1);
    for (const DeviceStatus status : {DEV_STATUS_ERROR, DEV_STATUS_CONTINUE}) {
        device.lastStatus = status;
        DeviceCommandBlock block(DEV_CMD_SET_CLOCK, index);
        ProcessDeviceCommand(nullptr, block);
        EXPECT_EQ(block.parameter, status == DEV_STATUS_CONTINUE);
    }
    EXPECT_TRUE(Eventually([this] { return !IsDeviceJobRunning(index); }));
    EXPECT_NEAR(module.clock, Now + SecondsPerDay, 10);
}

TEST_F(Easybus, TheLoggerOfALargerDeviceIsFoundByItsSerialNumber)
{
    EasybusModule base;
    base.address = 3;
    base.serialNumber = "12345676";
    Edit([](EasybusModule& each) {
        each.address = 5;
        each.place = -2;
        each.isLogging = false;
    });
    device.secAddress = 5;
    line.Serve([&](const QByteArray& bytes) { return base.Take(bytes) + module.Take(bytes); }, "");
    Detect();
    Prepare();
    EXPECT_THAT(base.TakeRequests(), Contains("160:8031"));
    EXPECT_EQ(device.timeout, LongTimeout);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    line.StopServing();
}

TEST_F(Easybus, TheMemoryBecomesAProject)
{
    Detect();
    Edit([](EasybusModule& each) {
        each.newest = Now;
        for (int record = 0; record < 1000; ++record)
            each.records.push_back(record == 3 ? 0x3FE1 : quint16(2048 + record));
    });
    for (const bool isNarrow : {false, true}) {
        Edit([=](EasybusModule& each) { each.isNarrow = isNarrow; });
        ASSERT_EQ(Download(600), DEV_STATUS_CONTINUE);
        const DecodedFile file = ReadDownload();
        ASSERT_EQ(file.blocks.size(), 11u) << file.fault;
        EXPECT_EQ(file.blocks[0].values[0], (DecodedValue{0, 10}));
        EXPECT_EQ(file.blocks[7].values[0]->status, 1);
        EXPECT_DOUBLE_EQ(file.blocks[10].time - file.blocks[0].time, 600);
    }
    ASSERT_EQ(Download(100'000), DEV_STATUS_CONTINUE);
    EXPECT_EQ(ReadDownload().blocks.size(), 1000u);

    const QByteArray before = ReadTestFile(TestPath("Log.dat"));
    EXPECT_EQ(Download(-3600), DEV_STATUS_CANCELLED);
    Edit([](EasybusModule& each) { each.damagesRecords = true; });
    EXPECT_EQ(Download(600), DEV_STATUS_ERROR);
    Edit([](EasybusModule& each) { each.damagesRecords = false; });
    device.timeout = ShortTimeout;
    for (const int code : {208, 224, 225, 228, 230, 231, 237}) {
        Edit([=](EasybusModule& each) { each.silent = {code}; });
        EXPECT_EQ(Download(600), DEV_STATUS_ERROR) << code;
    }
    EXPECT_TRUE(ReadTestFile(TestPath("Log.dat")) == before);
}

TEST_F(Easybus, AGapAcrossTheEndOfSummerTimeIsReadWhole)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    const auto restoreZone = qScopeGuard([] { UseTimeZone("UTC"); });
    Detect();
    Edit([](EasybusModule& each) {
        each.newest = (27 * 365 + 6 + 300) * 86400 + 3 * 3600; // 27.10.2024, 3:00
        each.records.assign(1000, 2048);
    });
    const auto at = [](int minute) {
        return MakeTimeValue({.day = 27, .month = 10, .year = 2024, .hour = 2, .minute = minute});
    };
    const OpenedDevice opened(index);
    EasybusMemory memory;
    ASSERT_TRUE(ReadEasybusMemory(
        index, {at(50), at(10)}, [](double, double) { return true; }, memory));
    ASSERT_EQ(memory.records.size(), 21u);
    EXPECT_EQ(memory.records.front().time, at(50));
    EXPECT_EQ(memory.records.back().time, at(10));
}

TEST_F(Easybus, AModuleThatWasSetToAnotherUnitDuringAnOutageHasNoValuesUnderTheOldOne)
{
    Detect();
    SetDeviceTimeout(index, 1);
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const auto reaches = [&](const std::function<bool()>& state) {
        return Eventually([&] {
            engine.Run(0.5, 0.05);
            return state();
        });
    };
    const auto hasValue = [&] { return project->channels[0].run.current.IsValid(); };
    for (const int unit : {1, 2}) {
        EXPECT_TRUE(reaches(hasValue));
        line.StopServing();
        EXPECT_TRUE(reaches([&] { return !hasValue(); }));
        Edit([unit](EasybusModule& each) {
            each.unit = unit;
            each.repeatsCodes = false; // Some never do.
        });
        module.Serve(line);
    }
    EXPECT_TRUE(reaches([this] { return device.lastStatus == DEV_STATUS_CONTINUE; }));
    engine.Run(3, 0.05);
    EXPECT_FALSE(hasValue());
    engine.Stop(*project);
}

TEST_F(Easybus, OneThatIsSetToAnotherUnitBetweenTwoScansHasNoneEither)
{
    Detect();
    const RangeChange change(engine, index, [this] { Edit([](EasybusModule& each) { each.unit = 2; }); });
    EXPECT_EQ(change.lostValues, 0);
    EXPECT_EQ(change.valuesBehindCheck, 0) << change.valuesBeforeCheck;
}

TEST_F(Easybus, AModuleThatHasReplacedAnotherDoesNotFillItsGap)
{
    Detect();
    Edit([](EasybusModule& each) {
        each.newest = Now;
        each.records.assign(100, 2048);
        each.serialNumber = "12345679";
    });
    GapDownloader& gaps = *GapDownloader::Of(device.type);
    gaps.Queue(index, {GetLocalTimeSeconds() - 600, 0}, 0);
    gaps.Stop();
    gaps.RunPass();
    EXPECT_FALSE(gaps.HasGaps(index));
    EXPECT_TRUE(ListFiles(GetTempDirectory(), "*.pro", false).empty());
}

TEST_F(Easybus, ALongDownloadLetsOthersOnTheLineBeMeasured)
{
    EasybusModule other;
    other.address = 7;
    line.Serve([&](const QByteArray& bytes) { return module.Take(bytes) + other.Take(bytes); }, "");
    Detect();
    Edit([](EasybusModule& each) {
        each.interval = 1;
        each.newest = Now;
        each.records.assign(50000, 2048);
    });
    const int second = WireToCom(engine.devices.Add(DeviceType::Easybus, 2), ComNumber, InterfaceType::RS422A);
    GetDevice(second).secAddress = 7;
    GetDevice(second).channels = 1;
    for (const int each : {index, second})
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, each), DEV_STATUS_CONTINUE);

    GapDownloader& gaps = *GapDownloader::Of(device.type);
    gaps.Queue(index, {GetLocalTimeSeconds() - 50000, 0}, 0);
    gaps.Stop();
    std::jthread download([&gaps] {
        // By the test's clock, the pauses that it makes for others would take no time.
        platform::SetWaitTurn([] {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return true;
        });
        gaps.RunPass();
    });
    ASSERT_TRUE(Eventually([this] { return device.downloadProgress > 0; }));
    GetDevice(second).pollStart = true;
    EXPECT_EQ(PollDevice(second), DEV_STATUS_DONE);
    GetDevice(second).pollStart = false;
    EXPECT_TRUE(device.gapActive);
    gaps.DropGaps(index);
    download.join();
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, second);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    line.StopServing();
}

TEST_F(Easybus, TheGapOfAnInterruptionIsFilledInTheDataFile)
{
    Detect();
    const auto project = engine.MakeProject(index);
    project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};
    const TimeValue start = MakeTimeValue({.day = 24, .month = 12, .year = 2024, .hour = 13, .minute = 5, .second = 9});
    bool isServed = true;
    const auto runUntil = [&](const std::function<bool()>& condition) {
        return Eventually([&] {
            // The clock stands while the module is being asked.
            const bool isAsked = isServed && device.pollStart;
            engine.clock.Advance(isAsked ? 0 : 0.25);
            engine.Pass();
            // In place of the download thread, for which the clock would not stand still.
            GapDownloader& gaps = *GapDownloader::Of(device.type);
            gaps.Stop();
            if (!device.pollStart)
                gaps.RunPass();
            return condition();
        });
    };
    const auto scans = [&](int count) {
        return [&, end = project->run.scanCount + count] { return project->run.scanCount >= end; };
    };
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    ASSERT_TRUE(runUntil(scans(3)));
    line.StopServing();
    isServed = false;
    SetDeviceTimeout(index, 1);
    ASSERT_TRUE(runUntil(scans(20)));

    Edit([start](EasybusModule& each) {
        each.interval = 5;
        each.records.assign(100, 2048 + 100);
        each.newest = Now + quint32(GetLocalTimeSeconds() - start);
    });
    module.Serve(line);
    isServed = true;
    SetDeviceTimeout(index, LongTimeout);
    const auto filled = [] {
        const DecodedFile file = DataFileDecoder({.channels = 1}).Decode(ReadTestFile(TestPath("Plant.dat")));
        return std::ranges::count_if(file.blocks, [](const DecodedBlock& block) {
            return block.values[0] == DecodedValue{0, 100};
        });
    };
    EXPECT_TRUE(runUntil([&] { return filled() > 0; }));
    EXPECT_EQ(Download(600, "Plant.pro"), DEV_STATUS_CANCELLED) << "it is being recorded";
    engine.Stop(*project);
    EXPECT_GE(filled(), 3);
}

} // namespace
