#include "drivers/pyro_spot/ui/pyro_spot_device_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/pyro_spot/pyro_spot_driver.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/modbus_server.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

#include <gtest/gtest.h>

using Dialog = DialogPyroSpotDevice;

TEST(PyroSpotDeviceDialog, ChecksTheSettingsAndNamesThePyrometer)
{
    TestEngine engine;
    ModbusServer server;
    server.With([](modbus_mapping_t& objects) {
        std::ranges::copy(std::array{12, 345, 0x4453, 0x5231, 0}, objects.tab_input_registers + 4);
    });
    RegisterAllDriverDialogs();
    const int index = engine.devices.Add(DeviceType::PyroSpot, 4);
    DeviceInterfaceData& device = GetDevice(index);
    WireToCom(index, server.Port(), InterfaceType::ETHERNET);
    device.netAddress = TcpPeer::Address;
    device.secAddress = 1;
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Dialog::IdSootFactor).isEnabled());
            Click(dialog, Dialog::IdInfo);
            Click(dialog, Dialog::IdTwoColour);
            Type(dialog, Dialog::IdSootFactor, "1.2");
            Type(dialog, Dialog::IdEmissivity, "1.2");
            Click(dialog, IdOk);
            Type(dialog, Dialog::IdEmissivity, "0.05");
            Choose(dialog, Dialog::IdResponseTime, "100s");
            Click(dialog, IdOk);
        })
        .OnMessage("Device: DSR1   Serial no.: 120345")
        .OnMessage("0.05");
    ASSERT_TRUE(EditDeviceSettings(index));
    const PyroSpotSettings& settings = PyroSpotDriver::SettingsOf(device);
    EXPECT_EQ(device.channels, 9);
    EXPECT_FLOAT_EQ(settings.emissivity, 0.05f);
    EXPECT_FLOAT_EQ(settings.sootFactor, 1.2f);
    EXPECT_EQ(settings.responseTime, 13);
}
