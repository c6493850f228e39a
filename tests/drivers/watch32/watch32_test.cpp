#include "common/time/time_zone.h"
#include "drivers/watch32/watch32_driver.h"
#include "drivers/watch32/watch32_station.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/data_file_decoder.h"
#include "support/range_change.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "watch32_simulator.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class Watch32 : public testing::Test {
protected:
    Watch32() { WireToTcp(index, station.peer); }
    ~Watch32() override
    {
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        UseTimeZone("UTC");
    }

    /// As "Auto detect" does.
    void TakeChannels()
    {
        Settings().channels = ReadWatch32Configuration(index).value().channels;
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

    QString Poll()
    {
        if (PollDevice(index) != DEV_STATUS_DONE)
            return "failed";
        QStringList texts;
        for (int channel = 0; channel < device().scanChannelCount; ++channel) {
            const DeviceScanValue value = GetScanValue(GetScanRecord(device(), 0), channel);
            texts += value.status == ValueStatus::Valid ? QString::number(value.value)
                                                        : Format("(%d)", static_cast<int>(value.status));
        }
        return texts.join(' ');
    }

    DeviceInterfaceData& device() const { return GetDevice(index); }
    Watch32Settings& Settings() const { return Watch32Driver::SettingsOf(device()); }

    ScriptedPrompts user;
    TestEngine engine;
    Watch32Simulator station;
    const platform::MovedPort moved{8880, station.peer.Port()};
    const int index = engine.devices.Add(DeviceType::WATCH32, 0);
};

TEST_F(Watch32, MeasuresTheChannelsThatTheStationHas)
{
    TakeChannels();
    EXPECT_THAT(device().channelNames, ElementsAre("T1", "T10", "DZ2", "T1A", "H3A"));
    Settings().channels[1].decimals = 4;
    EXPECT_TRUE(FormatDeviceLocalConfig(index).startsWith("#LOCAL:\r\n5,0,0,0,0,0\r\n2,0,0\r\nT1\r\nCellar\r\n\xB0"
                                                          "C\r\n\r\n\r\n4,0,0\r\nT10\r\n"));
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(device().serial, "W-77");
    EXPECT_EQ(device().channelInfo[1].decimals, 4);
    EXPECT_EQ(device().channelInfo[4].unit, "");
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    // "1|T|1" is missing, and must not be taken for "1|T|10" nor "11|T|1".
    station.values = "9.5;F:0;11|T|1\r\n21.5;F:0;1|T|10\r\n16777217;F:0;1|DZ|2\r\n3;F:1;2|T|1\r\n--;F:0;2|H|3\r\n";
    EXPECT_EQ(Poll(), "(4) 21.5 1 (1) (1)");
    Settings().channels.pop_back();
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONFIG_DIFFERS);
}

TEST_F(Watch32, LogsInWithTheStoredPassword)
{
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    Settings().password = "other";
    EXPECT_FALSE(FormatDeviceLocalConfig(index).contains("other"));
    EXPECT_NE(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    station.password = "other";
    DeviceCommandBlock block(DEV_CMD_READ_LOCAL_CONFIG, index);
    const QByteArray section = FormatDeviceLocalConfig(index);
    block.bytes = section.sliced(section.indexOf('\n') + 1);
    ProcessDeviceCommand(nullptr, block);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
}

TEST_F(Watch32, LogsInAgainAfterAnOutage)
{
    TakeChannels();
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    station.values = "21.5;F:0;1|T|1\r\n";
    EXPECT_EQ(Poll(), "21.5 (4) (4) (4) (4)");
    station.peer.Vanish();
    EXPECT_EQ(Poll(), "failed");
    station.peer.Return();
    station.Serve();
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(6);
        return Poll() == "21.5 (4) (4) (4) (4)";
    }));
}

TEST_F(Watch32, HasNoValuesUnderAnOldUnitAfterAnOutage)
{
    TakeChannels();
    station.values = "21.5;F:0;1|T|1\r\n";
    const auto project = engine.MakeProject(index);
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    const auto reaches = [&](const std::function<bool()>& state) {
        return Eventually([&] {
            engine.Run(0.5, 0.05);
            return state();
        });
    };
    const auto hasValue = [&] { return project->channels[0].run.current.IsValid(); };
    EXPECT_TRUE(reaches(hasValue));
    station.peer.Vanish();
    EXPECT_TRUE(reaches([&] { return !hasValue(); }));
    station.cellarUnit = "\xB0"
                         "F";
    station.peer.Return();
    station.Serve();
    EXPECT_TRUE(reaches([&] { return device().lastStatus == DEV_STATUS_CONTINUE; }));
    engine.Run(3, 0.05);
    EXPECT_FALSE(hasValue());
    EXPECT_TRUE(ReadDeviceInfo(index, true).ok);
    EXPECT_TRUE(reaches(hasValue));
    engine.Stop(*project);
}

TEST_F(Watch32, NorUnderOneThatWasChangedDuringTheMeasurement)
{
    TakeChannels();
    station.values = "21.5;F:0;1|T|1\r\n";
    const RangeChange change(engine, index, [this] {
        station.peer.StopServing();
        station.cellarUnit = "K";
        station.Serve();
    });
    EXPECT_EQ(change.lostValues, 0);
    EXPECT_EQ(change.valuesBehindCheck, 0) << change.valuesBeforeCheck;
}

TEST_F(Watch32, DownloadsWithTheLocalTimeOfTheSeason)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    // 15 January and 15 July 2024, 11:00 UTC.
    for (const auto& [utc, hour] : {std::pair(1705316400, 12), std::pair(1721041200, 13)}) {
        SCOPED_TRACE(hour);
        station.firstScan = utc;
        const QString name = Format("H%d", hour);
        user.timeRanges = {{.from = AddTimeZoneShift(utc), .to = AddTimeZoneShift(utc + 600)}};
        user.files = {{TestPath(name + ".pro")}};
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_DOWNLOAD, index), DEV_STATUS_CONTINUE)
            << user.shown.join('\n').toStdString();
        EXPECT_EQ(station.requestedStart, utc);
        const auto blocks = DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath(name + ".dat"))).blocks;
        ASSERT_EQ(blocks.size(), 4u);
        const TimeFields time = SplitTimeValue(blocks[1].time);
        EXPECT_EQ(std::tuple(time.hour, time.minute), std::tuple(hour, 1));
        EXPECT_EQ(blocks[0].values[0], (DecodedValue{0, 21.5}));
        EXPECT_EQ(blocks[0].values[1]->status, 1);
        EXPECT_EQ(blocks[1].values[1], (DecodedValue{0, -7}));
        EXPECT_EQ(blocks[2].values[1]->status, 1);
        EXPECT_EQ(blocks[3].values[1]->status, 4);
        EXPECT_THAT(ReadTestFile(TestPath(name + ".pro")).toStdString(), HasSubstr("S1Tf"));
    }
    EXPECT_TRUE(user.shown.isEmpty());

    // Both passes through the hour that the clock repeats: 2:30 is 0:30 UTC, and 1:30 again.
    user.timeRanges = {{.from = AddTimeZoneShift(1729985400), .to = AddTimeZoneShift(1729989000)}};
    user.files = {{TestPath("Autumn.pro")}};
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_DOWNLOAD, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(station.requestedEnd, 1729992600);

    // What had come before a damaged block is kept, and the user is told.
    station.damagedBlock = 1;
    user.timeRanges = {{}};
    user.files = {{TestPath("Part.pro")}};
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_DOWNLOAD, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath("Part.dat"))).blocks.size(), 2u);
    EXPECT_THAT(user.shown.last().toStdString(), HasSubstr("broke off"));
}

} // namespace
