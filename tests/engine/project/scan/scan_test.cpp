#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "support/address_space_limit.h"
#include "support/test_clock.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

namespace {

constexpr DeviceId SecondDevice{DeviceType::MODBUS, 2};

TimeValue At(int hour, int minute, int second = 0)
{
    return MakeTimeValue({.day = 17, .month = 5, .year = 2024, .hour = hour, .minute = minute, .second = second});
}

TEST(ScanDevices, TableAndSortedLayout)
{
    AddTestDevice(2, SecondDevice);
    const int device = AddTestDevice(2);
    const auto project = MakeTestProject(2);
    ChannelList& channels = project->channels;
    channels[0].settings.uniqueId = 7;
    channels[1].settings.uniqueId = 3;
    AddTestMathChannel(*project, "1");
    InitScanDevices(*project);
    ASSERT_EQ(project->scanDevices.size(), 1u);
    EXPECT_EQ(channels[1].run.deviceIndex, device);
    EXPECT_EQ(channels[2].run.deviceIndex, MathDeviceIndex);
    EXPECT_EQ(channels[1].run.scanOffset, 10);
    EXPECT_EQ(channels[0].run.scanOffset, 15);
    EXPECT_EQ(project->layout.blockLength, 21);
    EXPECT_FALSE(project->run.condition.Has(ProjectState::DeviceMissing));
    EXPECT_NE(channels[0].prepared.displayColor, channels[1].prepared.displayColor);

    project->scanDevices[0].serialNumber = "S1";
    AddTestMathChannel(*project, "1", DeviceType::MathSave).settings.uniqueId = 0;
    AddTestChannel(*project, {DeviceType::MODBUS, 9});
    project->settings.format.saveMode = SaveMode::ChangedValues;
    InitScanDevices(*project);
    EXPECT_EQ(project->scanDevices[0].serialNumber, "S1");
    EXPECT_EQ(project->scanDevices[1].deviceIndex, MathDeviceIndex);
    EXPECT_EQ(channels[3].run.deviceIndex, MathSaveDeviceIndex);
    EXPECT_EQ(channels[3].settings.uniqueId, 8);
    EXPECT_EQ(channels[3].run.scanOffset, 25);
    EXPECT_EQ(channels[4].prepared.scanDeviceSlot, 2);
    EXPECT_TRUE(project->run.condition.Has(ProjectState::DeviceMissing));
    EXPECT_EQ(project->layout.blockLength, 31 + 3 + 1);
    EXPECT_EQ(project->layout.changedValueHeaderSize, 12);
}

TEST(ScanDevices, OldFilesAreLaidOutByDeviceInTheirOwnCoding)
{
    const auto project = MakeTestProject(1);
    AddTestChannel(*project, SecondDevice);
    AddTestChannel(*project);
    project->settings.format = {IndexType::WholeSeconds, IndexMode::ByDevice, SaveMode::FixedBlocks, false};
    InitScanDevices(*project);
    project->scanDevices[0].coding.valueFormat = DeviceValueFormat::Int16;
    project->run.condition.Clear(ProjectState::NoRecordedData);
    InitScanDevices(*project);
    EXPECT_EQ(project->channels[0].run.scanOffset, 5);
    EXPECT_EQ(project->channels[2].run.scanOffset, 8);
    EXPECT_EQ(project->channels[1].run.scanOffset, 11);
    EXPECT_EQ(project->layout.recordLength, 15);
}

TEST(ScanDevices, OutputAndShadowDevices)
{
    DigitalInputInfo input;
    AnalogOutputInfo output;
    output.name = input.name = "point";
    output.deviceIndex = AddTestDevice(1);
    input.deviceIndex = AddTestDevice(1, SecondDevice);
    RegisterDigitalInput(input);
    AddAnalogOutput(output);
    const auto project = MakeTestProject(1);
    project->settings.external = {true, false, "point", ""};
    project->channels[0].settings.outputs[4].outputName = "point";
    InitScanDevices(*project);
    ASSERT_EQ(GetScanDeviceSlot(*project, input.deviceIndex), 1);
    EXPECT_EQ(project->scanDevices[1].use, ScanDeviceUse::Shadow);
    EXPECT_TRUE(project->scanDevices[0].outputUse);
    RemoveShadowDevices(*project);
    EXPECT_EQ(project->scanDevices.size(), 1u);
}

class History : public testing::Test {
protected:
    History()
    {
        ChangeSettings([](BaseConfigInfo& settings) { settings.projects.onlineHistoryScans = 4; });
        project->settings.longTermBuffer = {true, 3};
        project->settings.interval.seconds = 0.5;
        InitScanDevices(*project);
        InitScanHistory(*project);
    }

    void Store(int scans)
    {
        for (; scans > 0; --scans) {
            const int number = ++project->run.scanCount;
            std::array<std::uint8_t, 3 * ValueSlotSize> row{};
            StoreValueSlot(&row[2 * ValueSlotSize], {0, 10.0f * number});
            StoreScanInHistory(*project, number, {}, row);
        }
    }

    std::shared_ptr<CProject> project = MakeTestProject();
    HistoryCursor cursor;
    HistoryScans scans;
};

TEST_F(History, AReaderGetsEachScanOnceAndLearnsOfLosses)
{
    using Times = std::vector<double>;
    EXPECT_FALSE(CopyNewestScan(*project, ScanHistory::ShortTerm));
    Store(3);
    CopyScansSince(*project, ScanHistory::ShortTerm, cursor, scans);
    EXPECT_EQ(scans.times, (Times{1, 2, 3}));
    Store(2);
    CopyScansSince(*project, ScanHistory::ShortTerm, cursor, scans, std::array{2, 3});
    EXPECT_EQ(scans.times, (Times{4, 5}));
    EXPECT_FALSE(scans.restarted);
    EXPECT_EQ(scans.Value(1, 0).value, 50);
    EXPECT_FALSE(scans.Value(1, 1).IsValid());
    Store(5);
    CopyScansSince(*project, ScanHistory::ShortTerm, cursor, scans);
    EXPECT_EQ(scans.times, (Times{7, 8, 9, 10}));
    EXPECT_TRUE(scans.restarted);
    EXPECT_EQ(CopyNewestScan(*project, ScanHistory::ShortTerm)->Value(0, 2).value, 100);

    HistoryCursor longTerm;
    CopyScansSince(*project, ScanHistory::LongTerm, longTerm, scans);
    EXPECT_EQ(scans.times, (Times{1, 4, 7, 10}));
    ResetScanHistory(*project);
    Store(1);
    CopyScansSince(*project, ScanHistory::ShortTerm, cursor, scans);
    EXPECT_EQ(scans.times, Times{11});
    EXPECT_TRUE(scans.restarted);
}

TEST_F(History, Sizes)
{
    EXPECT_EQ(FitHistoryCapacity(100000, 100, 80000000), 50000);
    EXPECT_EQ(FitHistoryCapacity(100000, 100, 10), 0);
    EXPECT_EQ(project->recording.blocks.size(), 20u * 26);
    InitScanHistory(*project, HistoryScope::ShortTermRing);
    EXPECT_EQ(project->history.rings[ScanHistory::LongTerm].capacity, 0);
    Store(1);

    project->run.state.Set(RunState::Measuring);
    project->settings.alarms.useDynamicAlarmFile = true;
    project->settings.dynamicAlarmFiles.emplace_back().checkedChannels = {1, 2, 7};
    InitScanHistory(*project);
    EXPECT_EQ(project->daf.capacity, 100000);
    EXPECT_EQ(project->channels[2].run.dafSlot, 1);
    EXPECT_TRUE(project->run.jobs.Has(ProjectJob::ReloadDAF));
    project->settings.dynamicAlarmFiles[0].checkedChannels.clear();
    project->settings.dynamicAlarmFiles[0].zones.emplace_back();
    InitScanHistory(*project);
    EXPECT_FALSE(project->settings.alarms.useDynamicAlarmFile);
    EXPECT_FALSE(project->channels[2].run.inDAF);
}

TEST_F(History, IsShorterWhereTheProgramMayNotHaveTheMemory)
{
    constexpr int Wanted = 20'000'000;
    ChangeSettings([](BaseConfigInfo& settings) { settings.projects.onlineHistoryScans = Wanted; });
    {
        const AddressSpaceLimit limit(250 << 20);
        InitScanHistory(*project, HistoryScope::ShortTermRing);
    }
    const ScanHistoryBuffer& ring = project->history.rings[ScanHistory::ShortTerm];
    EXPECT_GT(ring.capacity, 0);
    EXPECT_LT(ring.capacity, Wanted);
    EXPECT_EQ(ring.values.size(), ring.capacity * ring.RowSize());
}

TEST(ScanTiming, Intervals)
{
    const auto project = MakeTestProject();
    const ScanInterval& interval = project->settings.interval;
    for (const auto& [seconds, value, unit, intervalClass] :
         {std::tuple{7200, 2, 'H', 6}, {3599, 3599, 'S', 8}, {120, 2, 'M', 15}, {119, 119, 'S', 16}, {0, 1, 'S', 16}}) {
        SetScanInterval(*project, seconds);
        PresetIntervalClass(*project);
        EXPECT_EQ(std::tuple(interval.value, char(interval.unit), project->run.schedule.intervalClass),
                  std::tuple(value, unit, intervalClass));
    }
    EXPECT_EQ(UnitValueToSeconds(2, 'h'), 7200);
    EXPECT_EQ(DurationToSeconds(2, DurationUnit::Weeks), 1209600);

    for (const auto& [saving, scan, base] :
         {std::tuple{150.0f, 40.0, 120.0}, {10, 40, 40}, {0.7f, 0.1, 0.7}, {5, 0, 5}}) {
        project->settings.reduction.interval = saving;
        project->settings.interval.seconds = scan;
        SetReductionTimeBase(*project);
        EXPECT_NEAR(project->settings.reduction.timeBase, base, 1e-9);
    }
    project->settings.autoFile.intervalMinutes = 0;
    SetAutoFileIntervalPeriod(*project);
    EXPECT_EQ(project->autoFiles.intervalSeconds, 10);
}

TEST(ScanTiming, ClockAlignedScans)
{
    const auto project = MakeTestProject();
    const auto dueTimes = [&](double interval, TimeSync sync, TimeValue from, TimeValue to) {
        SetScanInterval(*project, interval);
        PresetIntervalClass(*project);
        project->settings.timeSync = sync;
        std::vector<TimeValue> times;
        for (TimeValue now = from; now < to; now += 0.5) {
            if (IsClockAlignedScanDue(*project, now))
                times.push_back(project->run.schedule.lastScanTime = now);
        }
        project->run.schedule.lastScanTime = 0;
        return times;
    };
    EXPECT_EQ(dueTimes(900, {true, 0, 5}, At(9, 0), At(9, 40)), (std::vector{At(9, 5), At(9, 20), At(9, 35)}));
    EXPECT_EQ(dueTimes(21600, {true, 2, 0}, At(1, 0), At(9, 0)), (std::vector{At(2, 0), At(8, 0)}));
    EXPECT_EQ(dueTimes(25, {}, At(9, 0, 1), At(9, 1, 1)), (std::vector{At(9, 0, 25), At(9, 0, 50), At(9, 1)}));
}

TEST(ScanTiming, StartTime)
{
    TestClock clock(At(10, 0) + 0.5);
    const auto project = MakeTestProject();
    SetMStartTime(*project);
    EXPECT_EQ(project->run.startTime, At(10, 0));
    EXPECT_EQ(project->run.schedule.lastScanTime, At(10, 0) - 0.5);
    clock.Advance(5);
    clock.Set(At(8, 0));
    EXPECT_EQ(GetMeasurementSeconds(*project), 5.5);
    clock.Set(At(10, 0) + 0.5);
    project->settings.automation.scripts[ScriptEvent::BeforeScan].enabled = true;
    project->settings.automation.scripts.leadTime = 3;
    SetMStartTime(*project);
    EXPECT_EQ(project->run.startTime, At(10, 0, 5));
    project->settings.autoStart = {true, At(11, 0)};
    SetMStartTime(*project);
    EXPECT_EQ(project->run.startTime, At(11, 0));

    struct Engine : MeasurementControl {
        std::shared_ptr<CProject> leader = MakeTestProject();
        std::vector<std::shared_ptr<CProject>> RunningProjects() override { return {leader}; }
    } engine;
    const Connection<MeasurementControl> connection(engine);
    engine.leader->run.state.Set(RunState::Polling);
    engine.leader->run.scanTime = engine.leader->run.schedule.lastScanTime = At(9, 59);
    engine.leader->run.schedule.synchronised = project->run.schedule.synchronised = true;
    SetMStartTime(*project);
    EXPECT_EQ(project->run.startTime, At(9, 59));
    EXPECT_EQ(project->run.schedule.lastScanTime, At(9, 59));
}

TEST(ScanTiming, RecordedTimes)
{
    const BlockTime block = DecodeBlockTime(IndexType::WholeSeconds, std::array<std::uint8_t, 4>{5, 1, 0, 0x80});
    EXPECT_EQ(block.time, 261);
    EXPECT_EQ(block.flags, BlockFlag::SectionStart);

    const auto project = MakeTestProject();
    SetScanInterval(*project, 0.5);
    EXPECT_EQ(ProjectTimeToText(*project, At(10, 1) + 0.25), "17.05.2024 10:01:00.250");
    EXPECT_EQ(MakeRelativeTime(*project, At(10, 1), At(10, 0)), 18060);

    project->settings.measurementStarts.times = {100, 200, 300};
    int index = 0;
    EXPECT_EQ(NextMeasurementStart(*project, 0, 200, index), 200);
    EXPECT_EQ(NextMeasurementStart(*project, 200, 250, index), 0);
    EXPECT_EQ(NextMeasurementStart(*project, 250, 310, index), 300);
    EXPECT_EQ(NextMeasurementStart(*project, 310, 320, index), 0);
}

} // namespace
