#include "drivers/flir/ui/flir_dialog.h"

#include "drivers/flir/flir_driver.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

#include <gtest/gtest.h>

using Dialog = DialogFlirDevice;

TEST(FlirDialog, StoresNothingWhileANumberIsWrongButKeepsATestedAddress)
{
    TestEngine engine;
    RegisterAllDriverDialogs();
    const int index = engine.devices.Add(DeviceType::A325);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const FlirSettings& camera = FlirDriver::SettingsOf(GetDevice(index));
    DialogDriver user;
    user.OnDialog([&](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Dialog::IdFireWire).isEnabled());
            EXPECT_FALSE(Control(dialog, Dialog::IdPath).isEnabled());
            EXPECT_TRUE(Control(dialog, Dialog::IdAddress).isEnabled());
            Type(dialog, Dialog::IdEmissivity, "0.9");
            Type(dialog, Dialog::IdDistance, "far");
            Choose(dialog, Dialog::IdUnit, "K");
            Click(dialog, Dialog::IdZones);
            EXPECT_EQ(camera.objectEmissivity, 1);
            Type(dialog, Dialog::IdDistance, "3,5");
            Click(dialog, IdOk);
        })
        .OnMessage("Invalid distance value");
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_FLOAT_EQ(camera.objectEmissivity, 0.9f);
    EXPECT_EQ(camera.objectDistance, 3.5f);
    EXPECT_EQ(camera.image.temperatureUnit, "K");

    user.OnDialog([](QWidget& dialog) {
            Click(dialog, Dialog::IdFile);
            Type(dialog, Dialog::IdPath, "a.seq");
            Click(dialog, Dialog::IdTest);
            Click(dialog, IdCancel);
        })
        .OnMessage("Necessary runtime DLLs not found!")
        .OnMessage("Test connection failed!");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(camera.connectionKind, FlirConnection::File);
    EXPECT_EQ(camera.connectionText, "a.seq");
}
