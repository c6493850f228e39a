#include "engine/devices/commands/command_processor.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/settings/program/settings.h"
#include "support/test_clock.h"
#include "support/test_devices.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class DeviceCommands : public testing::Test {
protected:
    TestDevices devices;
    ScriptedDevice& device = devices.AddScripted(16);
};

TEST_F(DeviceCommands, ReachTheDriverOnlyWithItsCodes)
{
    for (const unsigned code : {35, 51, 53, 55, 65, 74, 75, 105, 112, 129, 131, 135, 138, 0x10002, 0x20000})
        SendDeviceCommand(DeviceCommand{code}, 0);
    EXPECT_EQ(device.Commands().size(), 15u + 2) << "with the open and the close of 65 and 74";

    device.ForgetCommands();
    ChangeSettings([](BaseConfigInfo& settings) { settings.gapFilling.afterReconnect = false; });
    for (const unsigned code : {1, 16, 31, 48, 52, 56, 73, 106, 111, 130, 135, 139, 0xFFFF})
        EXPECT_EQ(SendDeviceCommand(DeviceCommand{code}, 0), DEV_STATUS_CONTINUE) << code;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_FILE_OPEN, 0), DEV_STATUS_NO_FILE);
    EXPECT_TRUE(device.Commands().empty());
}

TEST_F(DeviceCommands, ADriverExceptionBecomesAStatusAndALogLine)
{
    SetLogFiles(TestFolder(), "test");
    device.SetPoll(ScriptedPoll::Throw);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DATA, 0), DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(ReadTestFile(LogFilePath()).contains("CallDriver--> ADC - 1 didnr: 0 , Cmd: 35"));
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, 9999), DEV_STATUS_EXCEPTION);
}

TEST_F(DeviceCommands, OutputsOpenOnlyADeviceThatIsOpenedOnDemand)
{
    SendDeviceCommand(DEV_CMD_WRITE_OUTPUTS, 0);
    device.Record().autoRun.openOnDemand = 1;
    SendDeviceCommand(DEV_CMD_WRITE_OUTPUTS, 0);
    device.Answer(DEV_CMD_OPEN, DEV_STATUS_ERROR);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_WRITE_OUTPUTS, 0), DEV_STATUS_ERROR);
    EXPECT_THAT(device.Commands(),
                ElementsAre(DEV_CMD_WRITE_OUTPUTS, DEV_CMD_OPEN, DEV_CMD_WRITE_OUTPUTS, DEV_CMD_CLOSE, DEV_CMD_OPEN));
}

TEST_F(DeviceCommands, ADeviceThatIsOpenOnlyForItsScansIsOpenedForTheEndOfItsMeasurement)
{
    device.Record().autoRun.openOnDemand = 1;
    for (const bool isAway : {false, true}) {
        device.Record().scanValues.resize(1);
        device.Record().reported = isAway;
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, 0);
    }
    EXPECT_THAT(device.Commands(), ElementsAre(DEV_CMD_OPEN, DEV_CMD_END_MEASUREMENT, DEV_CMD_CLOSE,
                                               DEV_CMD_END_MEASUREMENT, DEV_CMD_CLOSE));
}

TEST_F(DeviceCommands, ADeviceInUseKeepsItsInformationThroughAnUpdate)
{
    device.Record().deviceInfoRead = device.Record().inUseSecondary = true;
    UpdateAllDevices(DeviceScope::NotInUse);
    EXPECT_TRUE(device.Commands().empty());
    UpdateAllDevices();
    EXPECT_TRUE(device.Record().deviceInfoRead);
    device.Record().inUseSecondary = false;
    UpdateAllDevices();
    EXPECT_FALSE(device.Record().deviceInfoRead);
}

TEST_F(DeviceCommands, KeepAliveGoesOnlyToADeviceInUseThatAskedForIt)
{
    const TestClock clock(1000000.7);
    DeviceInterfaceData& record = device.Record();
    record.lastAccessTime = 1;
    KeepDeviceAlive(0);
    record.inUse = record.keepAliveFlag = true;
    KeepDeviceAlive(0);
    EXPECT_EQ(record.lastAccessTime, 1);
    record.requestBusy = 1;
    KeepDeviceAlive(0);
    EXPECT_THAT(device.Commands(), ElementsAre(DEV_CMD_KEEP_ALIVE));
    EXPECT_EQ(record.lastAccessTime, 1000000);
}

TEST_F(DeviceCommands, AChannelRangeHasDefaults)
{
    ChannelRange range{9, 9, 9, 9, 9, 9};
    GetChannelRangeDefaults(0, range);
    EXPECT_THAT((std::array{range.width, range.height, range.bytesPerValue, range.valueEncoding, range.lowerLimit,
                            range.upperLimit}),
                ElementsAre(16, 1, 1, 9, 0, 100));
}

} // namespace
