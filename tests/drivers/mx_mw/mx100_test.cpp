#include "drivers/mx_mw/mx/mx_driver.h"

#include "common/files/folders.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/mx_mw/mx/mx_fifo.h"
#include "drivers/mx_mw/mx/mx_setup_file.h"
#include "engine/devices/commands/device_update_info.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "support/data_file_decoder.h"
#include "support/logged_messages.h"
#include "support/mx_rig.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/summer_clock.h"
#include "support/test_engine.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class MX100 : public testing::Test {
protected:
    MX100() { MXRig::SetUp(index); }
    ~MX100() override { FinishDeviceJob(index); }

    MXDeviceConfig& Settings() const { return MXDriver::SettingsOf(GetDevice(index)); }

    DeviceStatus Send(DeviceCommand code, const std::function<void(DeviceCommandBlock&)>& fill = {}) const
    {
        DeviceCommandBlock block(code, index);
        if (fill)
            fill(block);
        ProcessDeviceCommand(nullptr, block);
        return block.status;
    }

    TestEngine engine;
    ScriptedPrompts user;
    MXRig unit;
    const int index = engine.devices.Add(DeviceType::MX100);
};

TEST_F(MX100, StoresItsSettingsButCopiesNoCardSettings)
{
    const int fresh = engine.devices.Add(DeviceType::MX100);
    EXPECT_EQ(FormatDeviceLocalConfig(fresh),
              "#LOCAL:\r\n6,3,0,0,1,60,0,0,0,0\n0,0,0,0,0,0\n0,0,0,0,0,0\n0,0,0,0,0,0\n0,0,0,0,0,0\n"
              "0,0,0,0,0,0\n0,0,0,0,0,0\n8,0,0,0,0\n10,0,0,0,0\n0,0,0,0,0\n");
    Settings().card = {.backup = true, .writeMode = 0, .timeout = 70};
    const QByteArray section = FormatDeviceLocalConfig(index);
    ReadDeviceLocalConfig(index, section.mid(section.indexOf('\n') + 1));
    EXPECT_EQ(FormatDeviceLocalConfig(index), section);
    Send(DEV_CMD_COPY_SETTINGS, [fresh](DeviceCommandBlock& block) { block.parameter = fresh; });
    EXPECT_EQ(MXDriver::SettingsOf(GetDevice(fresh)).card, MXDeviceConfig::Card());
    EXPECT_TRUE(MXDriver::SettingsOf(GetDevice(fresh)).HasSameModules(Settings()));

    ReadDeviceLocalConfig(index, "6,3,0,0,1,30,0\n1,0\n\n\n\n\n\n8\n7\n0\n");
    EXPECT_EQ(Settings().card.timeout, 60);
    EXPECT_EQ(Settings().secondRate, 10);
}

TEST_F(MX100, DescribesItsChannelsUnlessItsModulesHaveChanged)
{
    unit->config.channels[1].range = 0x0203;
    unit->config.channels[2].valid = 0;
    unit->config.channels[3].range = 1;
    unit->config.channels[4].scaled = 1;
    std::strcpy(unit->config.channels[4].unit, "0123456789ab");
    unit->config.channels[5].range = 7; // 60 mV in finer steps
    InitDeviceIoLists();
    ASSERT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_CONTINUE);
    const DeviceInterfaceData& device = GetDevice(index);
    QStringList texts;
    for (const DeviceChannelInfo& channel : device.channelInfo)
        texts += channel.name + ' ' + channel.unit;
    EXPECT_THAT(texts.mid(0, 6), ElementsAre("01 V", "02 °C", "03 Skip", "04 mV", "05 0123456789", "06 mV"));
    EXPECT_THAT(texts.mid(9), ElementsAre("10 V", "11 V", "12 V", "13 V", "14 V"));
    EXPECT_FALSE(device.channelInfo[2].used);
    EXPECT_EQ(device.serial, "MX-77");
    EXPECT_EQ(AnalogOutputList().Find(1)->outputKind, 0x1001);

    unit->config.modules[1].code = 0xFF00; // now a part of the module before it
    EXPECT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_CONFIG_DIFFERS);
    unit->isReachable = false;
    EXPECT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_ERROR);
}

TEST_F(MX100, NoUnmeasuredValueIsValid)
{
    const auto convert = [](int status, int raw, double value = 5) {
        const DeviceScanValue result = ConvertMXDataValue({.status = status, .raw = raw, .value = value});
        return std::pair(result.status, result.value);
    };
    using enum ValueStatus;
    EXPECT_EQ(convert(1, 100), std::pair(Valid, 5.0f));
    EXPECT_EQ(convert(1, 0x8004), std::pair(Valid, 5.0f));
    EXPECT_EQ(convert(1, 0x7FFF), std::pair(Overflow, 0.0f));
    EXPECT_EQ(convert(1, 0x8001), std::pair(Underflow, 0.0f));
    EXPECT_EQ(convert(1, -32766), std::pair(NoData, 0.0f));
    EXPECT_EQ(convert(1, 0x8700), std::pair(Error, 0.0f));
    EXPECT_EQ(convert(1, 100, std::nan("")).first, Error);
    EXPECT_EQ(convert(0x8002, 100).first, NoData);
    EXPECT_EQ(convert(0, 100).first, Error);
    EXPECT_EQ(GetMXAlarmWord({.alarms = {1, 9}}), 0x51);
}

TEST(MX100WithoutLibrary, OnlyItsSettingsWork)
{
    TestEngine engine;
    const ScriptedPrompts user;
    const int index = engine.devices.Add(DeviceType::MX100);
    if (MXUnit::Functions())
        GTEST_SKIP() << "another test has loaded it";
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_REFUSED);
    EXPECT_TRUE(user.shown.value(0).startsWith("MX runtime DLL (daqmx.dll"));
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_ERROR);
    // One message is enough, and asking again would bring another.
    const qsizetype before = user.shown.size();
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONFIG_PROBLEM);
    EXPECT_EQ(user.shown.size(), before + 1);
}

/// Its channels in a project, beside another device.
class MX100Recording : public MX100 {
protected:
    static constexpr int Channels = 14;

    void Start(double interval = 1, const QString& name = "Plant")
    {
        GetDevice(index).timeout = 60; // by the real clock
        steady.SetValues({7});
        project = engine.MakeProject(index, name);
        AddDeviceChannels(*project, steady.Index());
        project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};
        SetScanInterval(*project, interval);
        ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    }

    /// The clock stands while the library is at work, which takes real time.
    void Record(double seconds, double step = 0.1)
    {
        for (double past = 0; past < seconds; past += step) {
            engine.clock.Advance(step);
            engine.Pass();
            const int patience = unit->isSilent ? 100 : 20000;
            for (int pass = 0; pass < patience && (IsDeviceJobRunning(index) || GetDevice(index).pollStart); ++pass) {
                std::this_thread::sleep_for(std::chrono::microseconds(200));
                engine.Pass();
            }
        }
    }

    std::vector<DecodedBlock> StopAndDecode()
    {
        engine.Stop(*project);
        const DecodedFile file =
            DataFileDecoder({.channels = Channels + 1}).Decode(ReadTestFile(project->files.dataFile));
        EXPECT_EQ(file.fault, "");
        return file.blocks;
    }

    /// The unit's number of the scan that a channel's value comes from.
    static long ScanOf(const DecodedBlock& block, int position)
    {
        constexpr double ScansPerUnit = 10000;
        const int channel = position + 1;
        return std::lround((block.values[position]->value - channel) * ScansPerUnit);
    }

    ScriptedDevice& steady = engine.devices.AddScripted(1);
    std::shared_ptr<CProject> project;
};

TEST_F(MX100Recording, TakesTheValuesOfTwoFifos)
{
    Settings().card.backup = true;
    unit->config.channels[5].valid = 0;
    unit->config.modules[0].interval = 500;
    Start();
    EXPECT_EQ(unit->config.modules[0].interval, 200);
    EXPECT_EQ(unit->backup, 1);
    EXPECT_EQ(unit->clocksSet, 1);
    Record(20);
    EXPECT_EQ(GetScanStatusValues(GetDevice(index), 0)[0], 0);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    EXPECT_FALSE(unit->fifoRuns);
    ASSERT_GE(blocks.size(), 18u);
    // The first is taken at once, and not a second before the next.
    for (std::size_t scan = 2; scan < blocks.size(); ++scan) {
        EXPECT_EQ(ScanOf(blocks[scan], 0) - ScanOf(blocks[scan - 1], 0), 5) << scan;
        EXPECT_EQ(ScanOf(blocks[scan], 13) - ScanOf(blocks[scan - 1], 13), 20) << scan;
        EXPECT_EQ(blocks[scan].values[5]->status, 4);
        EXPECT_EQ(*blocks[scan].values.back(), (DecodedValue{0, 7}));
    }
}

TEST_F(MX100Recording, LosesAndDoublesNoneOfTheFastestScans)
{
    Settings().secondRate = 11;
    Start(0.01);
    Record(5, 0.007);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GT(blocks.size(), 450u);
    for (std::size_t scan = 1; scan < blocks.size(); ++scan)
        ASSERT_EQ(ScanOf(blocks[scan], 10) - ScanOf(blocks[scan - 1], 10), 1) << scan;
}

TEST_F(MX100Recording, ASilentUnitHoldsNobodyUp)
{
    Start();
    Record(3);
    const int before = steady.Count(DEV_CMD_GET_DATA);
    GetDevice(index).timeout = 0.05;
    unit->isSilent = true;
    Record(5);
    EXPECT_GE(steady.Count(DEV_CMD_GET_DATA) - before, 3);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());
    unit->isSilent = false;
    Record(5);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

TEST_F(MX100Recording, AnInterruptionIsFilledFromTheUnitsMemoryIfWanted)
{
    unit->fifoCapacity = 10000;
    for (const bool fillsGaps : {true, false}) {
        SCOPED_TRACE(fillsGaps);
        ChangeSettings([=](auto& settings) { settings.gapFilling.afterReconnect = fillsGaps; });
        Start(1, fillsGaps ? "Filled" : "Open");
        Record(5);
        unit->isReachable = false;
        Record(20);
        unit->isReachable = true;
        Record(200);
        const std::vector<DecodedBlock> blocks = StopAndDecode();
        int missing = 0;
        for (std::size_t scan = 1; scan < blocks.size(); ++scan) {
            EXPECT_NEAR(blocks[scan].time - blocks[scan - 1].time, 1, 1e-3);
            if (blocks[scan].values[0]->status != 0 || blocks[scan].values[13]->status != 0)
                ++missing;
            else if (scan > 1 && blocks[scan - 1].values[0]->status == 0)
                EXPECT_NEAR(ScanOf(blocks[scan], 0) - ScanOf(blocks[scan - 1], 0), 5, 1) << scan;
        }
        EXPECT_EQ(missing == 0, fillsGaps) << missing;
    }
}

TEST_F(MX100Recording, AGapThatTakesLongToReadHasTheValuesOfBothFifosAtTheirTimes)
{
    ChangeSettings([](auto& settings) { settings.gapFilling.afterReconnect = true; });
    unit->fifoCapacity = 10000;
    Start();
    Record(5);
    unit->isReachable = false;
    Record(20);
    unit->onRequest = [this](std::int64_t scans) {
        constexpr std::int64_t MostWhileMeasuring = 500;
        if (scans > MostWhileMeasuring)
            engine.clock.Sleep(10000);
    };
    unit->isReachable = true;
    Record(200);
    int missing = 0;
    for (const DecodedBlock& block : StopAndDecode()) {
        if (block.values[0]->status != 0 || block.values[13]->status != 0)
            ++missing;
        else
            EXPECT_NEAR(static_cast<double>(ScanOf(block, 0)) / 5, static_cast<double>(ScanOf(block, 13)) / 20, 1);
    }
    EXPECT_EQ(missing, 0);
}

TEST_F(MX100Recording, HasNoValueInAnotherUnitAfterAnOutageOrASuspension)
{
    ChangeSettings([](auto& settings) { settings.gapFilling.afterReconnect = true; });
    unit->fifoCapacity = 10000;
    Start();
    const auto isValid = [this](int channel) { return project->channels[channel].run.current.IsValid(); };
    Record(3);
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
    Record(3);
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    Record(5);
    EXPECT_TRUE(isValid(0));

    unit->isReachable = false;
    Record(5);
    unit->config.channels[0].range = 1; // now in mV
    unit->isReachable = true;
    Record(200);
    EXPECT_FALSE(isValid(0));
    QueryDeviceInfo(index);
    Record(5);
    EXPECT_TRUE(isValid(0));

    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
    Record(3);
    unit->config.channels[0].range = 3;
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    Record(5);
    EXPECT_FALSE(isValid(0));

    // Nor did the gap get any.
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    for (const DecodedBlock& block : blocks) {
        const double seconds = block.time - blocks[0].time;
        if (seconds > 20 && seconds < 200)
            EXPECT_NE(block.values[0]->status, 0) << seconds;
    }
}

TEST_F(MX100Recording, FollowsASetupThatTurnsAllChannelsOfAModuleOnOrOff)
{
    const auto turn = [this](int from, int to, bool on) {
        for (int channel = from; channel <= to; ++channel)
            unit->config.channels[channel - 1].valid = on;
    };
    const auto areValid = [this] {
        return std::pair(project->channels[0].run.current.IsValid(), project->channels[10].run.current.IsValid());
    };
    turn(11, 14, false);
    Start();
    Record(3);
    EXPECT_EQ(areValid(), std::pair(true, false));
    turn(11, 14, true);
    QueryDeviceInfo(index); // as after sending a setup
    Record(3);
    EXPECT_EQ(areValid(), std::pair(true, true));
    turn(1, 10, false);
    QueryDeviceInfo(index);
    Record(3);
    EXPECT_EQ(areValid(), std::pair(false, true));
    engine.Stop(*project);
}

TEST_F(MX100Recording, AnInterruptionAtTheEndOfSummerTimeIsFilledOnBothSides)
{
    const SummerClock clock(engine.clock);
    engine.clock.Set(SummerClock::End - 15);
    unit->fifoCapacity = 10000;
    ChangeSettings([](auto& settings) { settings.gapFilling.afterReconnect = true; });
    Start();
    Record(5);
    unit->isReachable = false;
    Record(20);
    unit->isReachable = true;
    Record(200);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GE(blocks.size(), 200u);
    for (std::size_t scan = 2; scan < blocks.size(); ++scan) {
        EXPECT_EQ(blocks[scan].values[0]->status, 0) << scan;
        EXPECT_NEAR(ScanOf(blocks[scan], 0), ScanOf(blocks[1], 0) + 5 * (static_cast<long>(scan) - 1), 5) << scan;
    }
}

TEST_F(MX100Recording, NonsenseFromTheLibraryGivesNoValue)
{
    Start();
    Record(2);
    unit->talksNonsense = true;
    Record(5);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());
    unit->talksNonsense = false;
    Record(5);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

TEST_F(MX100Recording, AWrongClockIsSet)
{
    ChangeSettings([](auto& settings) { settings.devices.autoSetTime = true; });
    Start();
    Record(2);
    engine.clock.Advance(3700);
    unit->clockError = -30;
    Record(20);
    EXPECT_EQ(unit->clocksSet, 2);
    EXPECT_THAT(LoggedMessageKinds(), testing::Contains(MessageKind::TimeSet));
    Record(5);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

TEST_F(MX100Recording, ItsOutputsFollowDuringAndOutsideAMeasurement)
{
    InitDeviceIoLists();
    const QString name = GetDevice(index).name;
    const auto write = [&](bool on, float value) {
        SetDigitalOutputByName(name + ": R22", on, true);
        SetDigitalOutputs(index);
        for (const char* output : {": A31", ": A32"})
            WriteAnalogOutputByName(name + output, value);
        SendDeviceCommand(DEV_CMD_WRITE_OUTPUT_VALUE, index);
        Eventually([&] {
            engine.Pass();
            return GetDevice(index).measurementHold == OutputState::None;
        });
    };
    write(true, 2.5f);
    EXPECT_TRUE(unit->relays[21]);
    EXPECT_FALSE(unit->relays[20]);
    EXPECT_EQ(unit->analogValues[30], 2500);
    EXPECT_EQ(unit->analogValues[31], 2501); // by its own range
    EXPECT_EQ(GetDevice(index).openState, OpenState::Closed);

    // The end of a measurement drops what waits for a silent unit. The next output is not taken for it.
    unit->isSilent = true;
    SetDigitalOutputByName(name + ": R21", true, true);
    SetDigitalOutputs(index);
    ASSERT_TRUE(Eventually([&] {
        engine.Pass();
        return IsDeviceJobRunning(index);
    }));
    GetDevice(index).measurementHold = OutputState::None;
    GetDevice(index).digitalOutputs.clear();
    GetDevice(index).pollStart = false;
    unit->isSilent = false;
    ASSERT_TRUE(Eventually([this] { return !IsDeviceJobRunning(index); }));

    Start();
    Record(2);
    write(false, -1);
    EXPECT_FALSE(unit->relays[21]);
    EXPECT_EQ(unit->analogValues[30], -1000);
    EXPECT_EQ(unit->analogValues[31], -999);
    unit->refusesOutputs = true;
    write(true, 3);
    EXPECT_TRUE(GetDevice(index).outputFailed);
    Record(2);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

TEST_F(MX100, TakesAProjectsAlarmLimitsAtOnce)
{
    unit->config.channels[0].range = 2; // 200 mV, with two decimals
    unit->config.channels[1].alarms[0] = {1, 15000, 14000};
    unit->config.channels[2].alarms[1] = {2, 1, 1};
    std::vector<DeviceUpdateInfo> levels{
        {.deviceInput = 0, .level = 0, .on = true, .alarmType = 0, .limit = 0.29f},
        {.deviceInput = 1, .level = 0, .on = true, .alarmType = 0, .limit = 1.5f},
        {.deviceInput = 2, .level = 1, .on = false, .alarmType = 1},
        {.deviceInput = 0, .level = 2, .on = true, .alarmType = 0, .limit = 1},
        {.deviceInput = 3, .level = 0, .on = true, .alarmType = 12, .limit = 1},
    };
    const auto send = [&] {
        Send(DEV_CMD_SET_DEVICE_PARAMETERS, [&](DeviceCommandBlock& block) { block.deviceUpdates = &levels; });
        std::vector<DeviceStatus> results;
        for (const DeviceUpdateInfo& level : levels)
            results.push_back(level.status);
        return results;
    };
    EXPECT_THAT(send(), ElementsAre(DEV_STATUS_CONTINUE, DEV_STATUS_UNCHANGED, DEV_STATUS_CONTINUE,
                                    DEV_STATUS_UNCHANGED, DEV_STATUS_EXCEPTION));
    EXPECT_EQ(unit->configsSent, 1);
    EXPECT_EQ(unit->config.channels[0].alarms[0].type, 1);
    EXPECT_EQ(unit->config.channels[0].alarms[0].on, 29);
    EXPECT_EQ(unit->config.channels[2].alarms[1].type, 0);
    levels[0].limit = 1;
    unit->refusesConfig = true;
    EXPECT_EQ(send().front(), DEV_STATUS_STOP);
    unit->isReachable = false;
    EXPECT_EQ(send().front(), DEV_STATUS_ERROR);
}

TEST_F(MX100, ItsSetupGoesIntoAFileAndBack)
{
    SetTempDirectory(TestFolder());
    const QString path = TestPath("unit.mx1");
    user.files = {{path}, {path}, {path}};
    ZelkMxChannel& relay = unit->config.channels[22];
    relay.relayOf[1][2] = 1;
    std::strcpy(unit->config.channels[2].tag, "Kiln  ");
    std::strcpy(unit->config.channels[2].comment, "\xB0, 1");
    unit->config.outputs[30] = {1, 0, 2500};
    ASSERT_TRUE(ReceiveSetup(index));
    EXPECT_TRUE(
        ReadTestFile(path).startsWith("ZELK Setup file\nDevice:\nMX100\nsetup data:\n32,0,1,0,0,0,0\r\nMX-77\r\n"
                                      "f0001c10,10,0,0,0,0\r\n"));
    EXPECT_EQ(Send(DEV_CMD_SETUP_ITEMS), DEV_STATUS_CONTINUE);
    EXPECT_EQ(GetDevice(index).setupItems.value(2), "Kiln");

    MXSetupData setup;
    ASSERT_TRUE(ReadMXSetupFile(path, DeviceType::MX100, setup));
    EXPECT_EQ(setup.channels[2].comment, "°, 1");
    EXPECT_THAT(setup.channels[2].alarms[1].relays, ElementsAre(23));
    EXPECT_EQ(setup.channels[14 + 2].kind, MXChannelKind::AlarmRelay);
    const ZelkMxConfig before = unit->config;
    setup.channels[0].spanHigh = 10000;
    setup.channels[0].alarms[0].relays = {23, 24};
    ASSERT_TRUE(WriteMXSetupFile(path, setup));
    SendSetup(index);
    EXPECT_EQ(user.shown.back(), "Setup has been sent");
    EXPECT_EQ(unit->config.channels[0].spanHigh, 10000);
    EXPECT_EQ(unit->config.channels[22].relayOf[0][0], 1);
    EXPECT_EQ(unit->config.channels[22].relayOf[1][2], 1);
    EXPECT_EQ(unit->config.channels[23].relayOf[0][0], 1);
    EXPECT_EQ(std::memcmp(&unit->config.channels[1], &before.channels[1], 13 * sizeof(ZelkMxChannel)), 0);
    EXPECT_EQ(std::memcmp(unit->config.outputs, before.outputs, sizeof(before.outputs)), 0);

    unit->refusesConfig = true;
    SendSetup(index);
    EXPECT_EQ(user.shown.back(), "At least one error occurred during sending of setup!");
    WriteTestFile(path, ReadTestFile(path).replace("MX-77", "MX-78"));
    user.files = {{path}};
    SendSetup(index);
    EXPECT_EQ(user.shown.back(), "!! CRC error. The file has been modified !!");
}

} // namespace
