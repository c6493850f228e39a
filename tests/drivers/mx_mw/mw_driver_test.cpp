#include "drivers/mx_mw/mw/mw_driver.h"

#include "common/files/crc_trailer.h"
#include "common/files/folders.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mw/mw_card.h"
#include "drivers/mx_mw/mw/mw_setup_file.h"
#include "drivers/mx_mw/mw/mw_unit.h"
#include "drivers/mx_mw/setup/mx_setup_row.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_update_info.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"
#include "engine/ftp/ftp_connection.h"
#include "engine/settings/program/settings.h"
#include "platform/io/fixed_ports.h"
#include "support/data_file_decoder.h"
#include "support/ftp_server.h"
#include "support/instrument_threads.h"
#include "support/logged_messages.h"
#include "support/mw100_unit.h"
#include "support/scripted_prompts.h"
#include "support/summer_clock.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class MW100 : public testing::Test {
protected:
    MW100() { SetTempDirectory(TestFolder()); }
    ~MW100() override { FinishDeviceJob(index); }

    MWDeviceConfig& Settings() const { return MWDriver::SettingsOf(GetDevice(index)); }

    DeviceStatus Send(DeviceCommand code, const std::function<void(DeviceCommandBlock&)>& fill = {}) const
    {
        DeviceCommandBlock block(code, index);
        if (fill)
            fill(block);
        ProcessDeviceCommand(nullptr, block);
        return block.status;
    }

    /// As the settings dialog does after "Auto detect".
    void Detect() const
    {
        const std::optional<MWDeviceConfig> unit = GetMWConfig(index, Settings());
        ASSERT_TRUE(unit);
        Settings() = *unit;
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

    TestEngine engine;
    ScriptedPrompts user;
    MW100Unit unit;
    const int index = WireToTcp(engine.devices.Add(DeviceType::MW100), unit.peer);
};

TEST_F(MW100, LearnsHowTheUnitIsEquipped)
{
    Settings().firstRate = 3;
    Settings().modules[1].usesSecondRate = true;
    Settings().cardBackup = false;
    Detect();
    EXPECT_EQ(Settings().serialNumber, "S5E701234");
    EXPECT_NEAR(Settings().firmware, 3.01, 1e-5);
    EXPECT_EQ(Settings().modules[1].kind, MXModuleKind::Universal4);
    EXPECT_THAT(Settings().digitalOutputs, ElementsAre(21, 23));
    EXPECT_THAT(Settings().analogOutputs, ElementsAre(31));
    // What the user has chosen stays.
    EXPECT_EQ(Settings().firstRate, 3);
    EXPECT_TRUE(Settings().modules[1].usesSecondRate);
    EXPECT_FALSE(Settings().cardBackup);

    EXPECT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_CONTINUE);
    const std::vector<DeviceChannelInfo>& channels = GetDevice(index).channelInfo;
    ASSERT_EQ(channels.size(), MW100Unit::Inputs + MW100Unit::MathChannels);
    EXPECT_EQ(channels[0].unit, "°C");
    EXPECT_EQ(channels[0].factor, 10);
    EXPECT_FALSE(channels[MW100Unit::SkippedChannel - 1].used);
    EXPECT_EQ(channels[10].name, "11");
    EXPECT_EQ(channels[14].name, "A001");
    EXPECT_EQ(Settings().mathFound, MW100Unit::UsedMathChannels);

    Settings().modules[1].kind = MXModuleKind::Universal10;
    EXPECT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_CONFIG_DIFFERS);
    unit.interfere = [this](const QByteArray& request) {
        if (request == "CF0") {
            unit.peer.Write("EA\r\n0 : MX110-UNV-M10\r\n");
            unit.peer.Disconnect();
        }
        return request == "CF0" ? QByteArray() : unit.Answer(request);
    };
    GetDevice(index).timeout = 0.1;
    EXPECT_FALSE(GetMWConfig(index, Settings()));
}

TEST_F(MW100, KeepsItsSettings)
{
    Detect();
    Settings().user = "admin";
    Settings().password = "geheim";
    Settings().fileLength = 3;
    Settings().modules[0].usesSecondRate = true;
    const QByteArray section = FormatDeviceLocalConfig(index);
    EXPECT_FALSE(section.contains("geheim"));
    const QByteArray lines = section.mid(section.indexOf('\n') + 1);
    EXPECT_TRUE(lines.contains("\n\n\n6,3,2,1,60,1,0,0,3,0,0,0,0,0,0\n2,1,0,0,0,0\n1,0,0,0,0,0\n4,0,0,0,0,0\n"));
    EXPECT_TRUE(lines.endsWith("7,0,0,0,0\n10,0,0,0,0\n0,0,0,0,0\n21\n23\n31\n"));
    ReadDeviceLocalConfig(index, lines);
    EXPECT_EQ(FormatDeviceLocalConfig(index), section);
    EXPECT_EQ(Settings().password, "geheim");

    // A second rate and a module that do not exist, and fewer outputs than announced.
    ReadDeviceLocalConfig(index, "\n\n\n\n6,3,9,1,0,0\n12,1\n2,1\n0\n0\n0\n0\n3\n12\n0\n21\n99\n");
    EXPECT_EQ(Settings().modules[0].kind, MXModuleKind::None);
    EXPECT_EQ(Settings().modules[1].kind, MXModuleKind::Universal10);
    EXPECT_EQ(Settings().firstRate, 3);
    EXPECT_EQ(Settings().secondRate, 10);
    EXPECT_THAT(Settings().digitalOutputs, ElementsAre(21));
}

TEST_F(MW100, TakesOverWhatAnotherProgramChangesDuringAMeasurement)
{
    Detect();
    Settings().keepsRunning = Settings().noKeyLock = true;
    const QByteArray section = FormatDeviceLocalConfig(index);
    Settings().keepsRunning = Settings().noKeyLock = false;
    GetDevice(index).inUse = true;
    ReadDeviceLocalConfig(index, section.mid(section.indexOf('\n') + 1));
    GetDevice(index).inUse = false;
    EXPECT_EQ(FormatDeviceLocalConfig(index), section);
}

TEST_F(MW100, AWrongPasswordShowsTheUnitsRefusal)
{
    unit.peer.greeting = "E1 501 Login\r\n";
    unit.login = "CC1,admin,right";
    Settings().user = "admin";
    Settings().password = "wrong";
    EXPECT_EQ(Send(DEV_CMD_TEST_DEVICE), DEV_STATUS_REFUSED);
    EXPECT_EQ(LastDeviceError(), "E1 502 Wrong password");
    Settings().password = "right";
    EXPECT_EQ(Send(DEV_CMD_TEST_DEVICE), DEV_STATUS_CONTINUE);
}

TEST_F(MW100, BringsAlarmLevelsInLineWithTheUnit)
{
    Detect();
    unit.held["SA1,1"] = "SA001,1,H,500,OFF";
    unit.held["SA2,1"] = "SA002,1,OFF";
    unit.held["SA2,2"] = "SA002,2,L,5,OFF";
    std::vector<DeviceUpdateInfo> levels{{.deviceInput = 0, .on = true, .alarmType = 0, .limit = 50},
                                         {.deviceInput = 1, .on = true, .alarmType = 2, .limit = 7},
                                         {.deviceInput = 1, .level = 1, .on = false},
                                         {.deviceInput = 1, .on = true, .alarmType = 7}};
    unit.TakeCommands();
    Send(DEV_CMD_SET_DEVICE_PARAMETERS, [&levels](DeviceCommandBlock& block) { block.deviceUpdates = &levels; });
    EXPECT_THAT(unit.TakeCommands(), ElementsAre("PS 1", "SA002,1,DH,7,", "SA 02,02,OFF", "PS 0"));
    EXPECT_EQ(levels[0].status, DEV_STATUS_UNCHANGED);
    EXPECT_EQ(levels[1].status, DEV_STATUS_CONTINUE);
    EXPECT_EQ(levels[3].message, "Alarm type not supported by device!");
}

TEST_F(MW100, SwitchesRelaysAndWritesValues)
{
    unit.held["AO32"] = unit.held["AO31"];
    Detect();
    InitDeviceIoLists();
    const auto finish = [this] {
        DeviceStatus status = DEV_STATUS_NOT_AVAILABLE;
        Eventually(
            [&] { return (status = SendDeviceCommand(DEV_CMD_WRITE_OUTPUTS, index)) != DEV_STATUS_NOT_AVAILABLE; });
        return status;
    };
    unit.TakeCommands();
    for (const char* relay : {"R21", "R23"})
        SetDigitalOutputByName(GetDevice(index).name + ": " + relay, true, true);
    SetDigitalOutputs(index);
    EXPECT_EQ(finish(), DEV_STATUS_CONTINUE);
    Settings().analogOutputDecimals = {3, 1};
    EXPECT_TRUE(WriteAnalogOutputByName(GetDevice(index).name + ": A31", 0.29f));
    EXPECT_TRUE(WriteAnalogOutputByName(GetDevice(index).name + ": A32", 1.5f));
    SendDeviceCommand(DEV_CMD_WRITE_OUTPUT_VALUE, index);
    EXPECT_EQ(finish(), DEV_STATUS_CONTINUE);
    EXPECT_THAT(unit.TakeCommands(), ElementsAre("VD 21,ON", "VD 23,ON", "SP 31,290", "SP 32,15"));

    unit.interfere = [this](const QByteArray& request) {
        return request == "FE 1,31,31" ? QByteArray("E1 999 Busy\r\n") : unit.Answer(request);
    };
    ASSERT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_CONTINUE);
    EXPECT_TRUE(WriteAnalogOutputByName(GetDevice(index).name + ": A31", 1.5f));
    SendDeviceCommand(DEV_CMD_WRITE_OUTPUT_VALUE, index);
    EXPECT_EQ(finish(), DEV_STATUS_CONTINUE);
    EXPECT_THAT(unit.TakeCommands(), ElementsAre("SP 31,1500"));

    unit.refused = "VD";
    SetDigitalOutputByName(GetDevice(index).name + ": R21", false, true);
    SetDigitalOutputs(index);
    EXPECT_EQ(finish(), DEV_STATUS_ERROR);
    EXPECT_EQ(unit.TakeCommands().size(), 3);
}

TEST_F(MW100, MakesRoomOnItsCardByDroppingTheOldestDataFiles)
{
    const FtpServer server("admin", "geheim");
    const platform::MovedPort port(FTPConnection::DefaultPort, server.Port());
    Settings().user = "admin";
    Settings().password = "geheim";
    int day = 1;
    for (const char* name : {"old.txt", "a.mxd", "c.mxd", "b.mxd"}) {
        WriteTestFile(FtpServer::Root() + '/' + name, QByteArray(3'000'000, 'x'));
        QFile file(FtpServer::Root() + '/' + name);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        file.setFileTime(QDateTime({2024, 1, day++}, {12, 0}), QFileDevice::FileModificationTime);
    }
    const auto cleanUp = [this] {
        DeviceCommandBlock block(DEV_CMD_NONE, index);
        const OpenedDevice opened(index);
        return CleanupMWCard({index, GetDevice(index), block}, Settings());
    };
    unit.freeKilobytes = 20001;
    EXPECT_TRUE(cleanUp());
    EXPECT_EQ(QDir(FtpServer::Root()).entryList(QDir::Files).size(), 4);
    unit.freeKilobytes = 15000;
    EXPECT_TRUE(cleanUp());
    EXPECT_THAT(QDir(FtpServer::Root()).entryList(QDir::Files), ElementsAre("b.mxd", "old.txt"));
}

/// Its channels in a project.
class MW100Recording : public MW100 {
protected:
    void Start(int firstRate, int secondRate, double interval)
    {
        Settings().cardBackup = false;
        Detect();
        Settings().firstRate = firstRate;
        Settings().secondRate = secondRate;
        GetDevice(index).timeout = 2;
        ASSERT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_CONTINUE);
        project = engine.MakeProject(index);
        if (project->channels.Count() > 16)
            project->channels.Remove(16, project->channels.Count() - 16);
        // Alone, a fast unit gives the project its timing.
        if (interval >= 0.1)
            AddDeviceChannels(*project, steady.Index());
        steady.SetValues({7});
        project->settings.interval.seconds = interval;
        project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};
        ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    }

    /// The unit answers in real time, so the clock waits for its answers and for jobs.
    void Record(double seconds, double step = 0.1)
    {
        for (double past = 0; past < seconds;) {
            const double advance = IsDeviceJobRunning(index) ? 0 : step;
            engine.clock.Advance(advance);
            past += advance;
            const auto isPolled = [this] { return GetDevice(index).engineRunMark == PollState::Calling; };
            int turns = 0;
            do {
                engine.Pass();
                engine.Pass();
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            } while (answers && isPolled() && ++turns < MostTurns && LetInstrumentsAnswer());
        }
    }

    std::vector<DecodedBlock> StopAndDecode()
    {
        engine.Stop(*project);
        return DataFileDecoder({.channels = static_cast<int>(project->channels.Count())})
            .Decode(ReadTestFile(TestPath("Plant.dat")))
            .blocks;
    }

    static constexpr int Rate1s = 6;
    static constexpr int Rate500ms = 7;
    static constexpr int Rate100ms = 9;
    static constexpr int Rate10ms = 11;
    /// A poll that takes longer waits for the clock.
    static constexpr int MostTurns = 50;
    bool answers = true;
    ScriptedDevice& steady = engine.devices.AddScripted(1);
    std::shared_ptr<CProject> project;
};

TEST_F(MW100Recording, HoldsBothScanGroupsAndTheMathChannels)
{
    Settings().modules[1].usesSecondRate = true;
    Start(Rate1s, Rate500ms, 1);
    EXPECT_EQ(unit.held["XV1"], "XV1,500mS");
    EXPECT_EQ(unit.held["XV2"], "XV2,1S");
    EXPECT_EQ(unit.held["VM"], "VM2");
    EXPECT_TRUE(unit.computing);
    Record(5);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    EXPECT_FALSE(unit.computing);
    ASSERT_GE(blocks.size(), 4u);
    const auto values = [&blocks](std::size_t block, int channel) { return blocks[block].values[channel]->value; };
    EXPECT_EQ(blocks[2].values[1]->status, 2);
    EXPECT_EQ(blocks[2].values[2]->status, 4);
    EXPECT_NEAR(values(3, 0) - values(2, 0), 0.1, 1e-5);
    EXPECT_NEAR(values(3, 10) - values(2, 10), 2, 1e-5);
    EXPECT_NEAR(values(3, 14) - values(2, 14), 1, 1e-5);
}

TEST_F(MW100Recording, AFastUnitLosesAndDoublesNoRecord)
{
    Settings().mathChannels = 0;
    unit.features.removeOne("MATH60");
    unit.littleEndian = true;
    Start(Rate10ms, Rate10ms, 0.01);
    Record(2, 0.01);
    Record(16, 0.07);
    Record(2, 0.01);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GE(blocks.size(), 1900u);
    for (std::size_t scan = 1; scan < blocks.size(); ++scan) {
        ASSERT_NEAR(blocks[scan].values[3]->value, blocks[0].values[3]->value + scan, 1e-3) << scan;
        ASSERT_NEAR(blocks[scan].time, blocks[0].time + 0.01 * scan, 1e-3) << scan;
    }
}

TEST_F(MW100Recording, EachFastScanHasTheValuesThatWereCurrentInTheSlowGroup)
{
    Settings().modules[1].usesSecondRate = true;
    Start(Rate1s, Rate10ms, 0.01);
    Record(4, 0.07);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GE(blocks.size(), 350u);
    for (std::size_t scan = 0; scan < blocks.size(); ++scan) {
        const double fast = blocks[scan].values[10]->value;
        ASSERT_NEAR(fast, blocks[0].values[10]->value + scan, 1e-3) << scan;
        // The first record of a group comes one interval after the start.
        if (fast >= 100) {
            ASSERT_NEAR(blocks[scan].values[0]->value * 10, std::floor(fast / 100), 1e-3) << scan;
        }
    }
}

TEST_F(MW100Recording, AnInterruptionIsFilledFromTheUnitsMemory)
{
    Settings().modules[1].usesSecondRate = true;
    Start(Rate1s, Rate500ms, 1);
    Record(5);
    unit.peer.Vanish();
    answers = false;
    Record(30);
    answers = true;
    unit.peer.Return();
    unit.Serve();
    Record(20);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GE(blocks.size(), 50u);
    for (std::size_t scan = 1; scan < blocks.size(); ++scan) {
        EXPECT_EQ(blocks[scan].values.back(), (DecodedValue{0, 7})) << scan;
        EXPECT_NEAR(blocks[scan].time, blocks[0].time + scan, 1e-3);
        EXPECT_EQ(blocks[scan].values[0]->status, 0) << scan;
        EXPECT_NEAR(blocks[scan].values[0]->value, blocks[0].values[0]->value + 0.1 * scan, 0.11) << scan;
        EXPECT_NEAR(blocks[scan].values[10]->value, blocks[0].values[10]->value + 2.0 * scan, 2.1) << scan;
    }
}

/// After a silence a poll takes its time, and the other devices' scans do not wait.
TEST_F(MW100Recording, TheScansBetweenItsRecoveryAndItsFirstAnswerAreFilledToo)
{
    Start(Rate100ms, Rate100ms, 0.1);
    Record(1);
    unit.peer.StopServing();
    answers = false;
    Record(6, 0.02);
    answers = true;
    unit.Serve();
    Record(40, 0.02);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GE(blocks.size(), 140u);
    for (std::size_t scan = 1; scan < blocks.size(); ++scan)
        EXPECT_EQ(blocks[scan].values[0]->status, 0) << scan;
}

TEST_F(MW100Recording, HasNoValueOnAScaleFromBeforeAnOutageOrASuspension)
{
    Start(Rate1s, Rate1s, 1);
    const auto setDecimals = [this](int decimals) {
        const std::scoped_lock lock(unit.mutex);
        unit.decimals = decimals;
    };
    Record(3);
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
    Record(10);
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    Record(10);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());

    unit.peer.Vanish();
    answers = false;
    Record(10);
    setDecimals(2);
    answers = true;
    unit.peer.Return();
    unit.Serve();
    Record(20);
    EXPECT_EQ(GetDevice(index).lastStatus, DEV_STATUS_CONTINUE);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());
    QueryDeviceInfo(index);
    Record(10);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());

    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Skipped));
    Record(3);
    setDecimals(1);
    ASSERT_TRUE(SuspendDevice(index, SuspendMode::Running));
    Record(10);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());

    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GE(blocks.size(), 70u);
    // As many tenths as seconds, and later hundredths.
    for (const DecodedBlock& block : blocks) {
        const double seconds = block.time - blocks[0].time;
        if (block.values[0]->status == 0)
            EXPECT_NEAR(block.values[0]->value, seconds / (seconds < 35 ? 10 : 100), 0.02);
    }
}

TEST_F(MW100Recording, ARangeThatIsChangedWhileItIsPolledFastLeavesNoValueOnTheOldScale)
{
    Start(Rate10ms, Rate10ms, 0.01);
    Record(2, 0.01);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    {
        const std::scoped_lock lock(unit.mutex);
        unit.decimals = 2;
    }
    Record(11, 0.01);
    EXPECT_FALSE(project->channels[0].run.current.IsValid());
}

TEST_F(MW100Recording, AnInterruptionAtTheEndOfSummerTimeIsFilledOnBothSides)
{
    const SummerClock clock(engine.clock);
    engine.clock.Set(SummerClock::End - 15);
    Start(Rate1s, Rate500ms, 1);
    Record(5);
    unit.peer.Vanish();
    answers = false;
    Record(30);
    answers = true;
    unit.peer.Return();
    unit.Serve();
    Record(20);
    const std::vector<DecodedBlock> blocks = StopAndDecode();
    ASSERT_GE(blocks.size(), 50u);
    for (std::size_t scan = 1; scan < blocks.size(); ++scan) {
        EXPECT_EQ(blocks[scan].values[0]->status, 0) << scan;
        EXPECT_NEAR(blocks[scan].values[0]->value, blocks[0].values[0]->value + 0.1 * scan, 0.11) << scan;
    }
}

TEST_F(MW100Recording, ALateAnswerAfterAnInterruptionDoesNotStopTheUnit)
{
    Start(Rate1s, Rate500ms, 1);
    Record(5);
    SetDeviceTimeout(index, 0.2);
    unit.peer.Vanish();
    answers = false;
    Record(3);
    answers = true;
    unit.TakeCommands();
    unit.interfere = [this, isLate = true, late = QByteArray()](const QByteArray& request) mutable {
        const QByteArray answer = unit.Answer(request);
        if (request == "DS?" && std::exchange(isLate, false))
            return late = answer, QByteArray();
        return std::exchange(late, {}) + answer;
    };
    unit.peer.Return();
    unit.Serve();
    Record(20);
    EXPECT_THAT(unit.TakeCommands(), IsEmpty());
    EXPECT_EQ(GetDevice(index).lastStatus, DEV_STATUS_CONTINUE);
    engine.Stop(*project);
}

TEST_F(MW100Recording, AUnitThatWasSwitchedOffIsSetUpAgain)
{
    Start(Rate1s, Rate500ms, 1);
    Record(10);
    unit.Restart();
    unit.TakeCommands();
    Record(15);
    EXPECT_TRUE(unit.TakeCommands().contains("DS0"));
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

TEST_F(MW100Recording, AChannelThatASetupSwitchesOffStopsNoOther)
{
    Settings().mathChannels = 0;
    unit.features.removeOne("MATH60");
    Start(Rate10ms, Rate10ms, 0.01);
    Record(2, 0.01);
    {
        const std::scoped_lock lock(unit.mutex);
        unit.Answer("SR005,SKIP");
    }
    GetDevice(index).deviceInfoRead = false;
    ASSERT_EQ(Send(DEV_CMD_GET_DEVICE_INFO), DEV_STATUS_CONTINUE);
    Record(15, 0.07);
    EXPECT_TRUE(project->channels[3].run.current.IsValid());
    EXPECT_FALSE(project->channels[4].run.current.IsValid());
    engine.Stop(*project);
}

TEST_F(MW100Recording, ARefusedSettingIsReportedAndTheRestHolds)
{
    unit.refused = "ML";
    Settings().fileLength = 2;
    Start(Rate1s, Rate500ms, 1);
    EXPECT_THAT(LoggedMessageKinds(), testing::Contains(MessageKind::DeviceReportsError));
    EXPECT_EQ(unit.held["XV1"], "XV1,1S");
    engine.Stop(*project);
}

TEST_F(MW100Recording, KeepsTheConnectionAliveAndTheClockRight)
{
    Start(Rate1s, Rate500ms, 3600);
    const auto queries = [this] { return unit.peer.Received().count("IS 0\r\n"); };
    const auto before = queries();
    Record(200, 10);
    EXPECT_EQ(queries(), before);
    Record(200, 10);
    EXPECT_TRUE(Eventually([&] { return queries() > before && !IsDeviceJobRunning(index); }));

    for (const double error : {3.0, 30.0}) {
        unit.clockError = error;
        GetDevice(index).lastClockSetTime = 0;
        Send(DEV_CMD_SET_CLOCK);
        EXPECT_TRUE(Eventually([&] { return !IsDeviceJobRunning(index); }));
        EXPECT_EQ(unit.clockError, error < 4 ? error : 0);
    }
    engine.Stop(*project);
}

TEST_F(MW100Recording, NoGarbledBlockGivesAValue)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.gapFilling.afterReconnect = false; });
    Start(Rate1s, Rate500ms, 1);
    Record(2);
    const QByteArray good = unit.Answer("FD 1,01,A060");
    QByteArray unknownChannel = good;
    unknownChannel[29] = 70;
    QByteArray wrongDate = good;
    wrongDate[13] = 13;
    QByteArray longer = good;
    longer[7] = static_cast<char>(longer[7] + 8);
    QByteArray shorter = good.chopped(8);
    shorter[7] = static_cast<char>(shorter[7] - 8);
    for (const QByteArray& reply : {QByteArray("E1 300 Error\r\n"), QByteArray(700, '\1'), good.first(100),
                                    unknownChannel, wrongDate, longer + QByteArray(8, 0), shorter}) {
        {
            const std::scoped_lock lock(unit.mutex);
            unit.interfere = [&](const QByteArray& request) {
                return request.startsWith("FD") ? reply : unit.Answer(request);
            };
        }
        Record(4);
        EXPECT_FALSE(project->channels[0].run.current.IsValid()) << reply.first(40).toHex().constData();
    }
    {
        const std::scoped_lock lock(unit.mutex);
        unit.interfere = {};
    }
    Record(20);
    EXPECT_TRUE(project->channels[0].run.current.IsValid());
    engine.Stop(*project);
}

/// The setup of the unit in a file.
class MW100Setup : public MW100, public SetupReports {
protected:
    MW100Setup()
    {
        unit.setup = {"YA,secret",
                      "SR001,VOLT,2V,-20000,20000,SCALE,0,1000,1,bar",
                      "SR002,RTD,Pt100-2,-2000,6000,OFF",
                      "SR003,SKIP",
                      "SR004,NEW,R1,0,1",
                      "SR011,RRJC,K,-2000,13700,01",
                      "XD021,ALARM,DE_EN,ON,hot, very hot",
                      "AO031,AO,TRANS,20mA,4000,20000,0,1",
                      "SOA001,ON,MAX(01,02)+K01,0,1000,1,bar",
                      "SOA002,OFF",
                      "SOA004,ON,02,0,10,0,V",
                      "SA001,1,H,29,21",
                      "SA001,2,OFF",
                      "VA001,1,4",
                      "BD001,7",
                      "ST001,Boiler, left  ",
                      "SKK01,1.5",
                      "SZ1,whatever"};
        Detect();
        user.files = {{path}, {path}, {path}};
    }

    void ShowErrors(const QStringList& lines) override { errors = lines; }

    const QString path = TestPath("unit.MW1");
    QStringList errors;
    Connection<SetupReports> connection{*this};
};

TEST_F(MW100Setup, AnEditChangesItsOwnLinesOnly)
{
    ASSERT_TRUE(ReceiveSetup(index));
    const QByteArray received = ReadTestFile(path);
    EXPECT_TRUE(received.contains("#LOCAL:\r\n#MT,F0001C10,F0000010,402010,80C010,0,0\r\n"));
    EXPECT_FALSE(received.contains("secret"));
    MXSetupData setup;
    ASSERT_TRUE(ReadMWSetupFile(path, DeviceType::MW100, setup));
    ASSERT_EQ(setup.channels.size(), 7);
    EXPECT_EQ(UpdatedMWSetup(setup) + MakeCrcTrailer(UpdatedMWSetup(setup)), received);
    EXPECT_EQ(setup.channels[0].alarms[0], (MXSetupAlarm{1, 29, 25, {21}}));
    EXPECT_EQ(setup.channels[0].tag, "Boiler, left");
    EXPECT_EQ(MXMakeSetupRow(setup.channels[1], MXModuleKind::Universal10).mode, MXMode::Rtd2);
    EXPECT_EQ(setup.mathChannels[0].expression, "MAX(01,02)+K01");

    // A contact on the channel that was off, another limit, and a relay that no longer holds.
    MXSetupRow row = MXMakeSetupRow(setup.channels[2], MXModuleKind::Universal10);
    row.mode = MXMode::DigitalInput;
    row.range = 1;
    MXStoreSetupRow(row, DeviceType::MW100, setup.channels[2]);
    setup.channels[0].alarms[0].value = 30;
    setup.channels[5].hold = false;
    // Of the math channels, the unit may tell only some.
    setup.mathChannels[3].unit = "mV";
    ASSERT_TRUE(WriteMWSetupFile(path, setup));
    QByteArray expected = received;
    expected.replace("SR003,SKIP", "SR003,DI,CONTACT,0,0,OFF")
        .replace("SA001,1,H,29,21", "SA001,1,H,30,21")
        .replace("VA001,1,4", "VA001,1,5")
        .replace("DE_EN,ON,", "DE_EN,OFF,")
        .replace("10,0,V", "10,0,mV");
    StripCrcTrailerFromBuffer(expected);
    EXPECT_EQ(ReadTestFile(path).first(expected.size()), expected);
}

TEST_F(MW100Setup, GoesBackToTheUnitWithItsDifferencesOnly)
{
    ASSERT_TRUE(ReceiveSetup(index));
    MXSetupData setup;
    ASSERT_TRUE(ReadMWSetupFile(path, DeviceType::MW100, setup));
    setup.channels[0].spanHigh = 10000;
    ASSERT_TRUE(WriteMWSetupFile(path, setup));
    unit.recording = true;
    unit.TakeCommands();
    SendSetup(index);
    EXPECT_THAT(unit.TakeCommands(),
                testing::IsSupersetOf({"PS 1", "DS1", "SR001,VOLT,2V,-20000,10000,SCALE,0,1000,1,bar", "DS0", "PS 0"}));
    EXPECT_TRUE(unit.recording);

    WriteTestFile(path, ReadTestFile(path).replace("2V", "6V"));
    SendSetup(index);
    EXPECT_EQ(user.shown.back(), "!! CRC error. The file has been modified !!");
    EXPECT_THAT(unit.TakeCommands(), IsEmpty());
}

TEST_F(MW100Setup, ARefusalLeavesTheFileAsItWas)
{
    WriteTestFile(path, "before");
    unit.interfere = [this](const QByteArray& request) {
        return request.startsWith("FE 0") ? QByteArray("EA\r\nSR001,SKIP\r\nE1 100\r\n") : unit.Answer(request);
    };
    EXPECT_FALSE(ReceiveSetup(index));
    EXPECT_EQ(ReadTestFile(path), "before");
}

TEST_F(MW100Setup, TagsGoToTheirChannels)
{
    EXPECT_EQ(Send(DEV_CMD_SETUP_ITEMS), DEV_STATUS_CONTINUE);
    EXPECT_EQ(GetDevice(index).setupItems.value(0), "Boiler, left");
}

} // namespace
