#include "drivers/kit/management/device_editing.h"
#include "drivers/pi/pi_driver.h"
#include "drivers/pi/ui/pi_dialog.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/table/device_types.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

#include <gtest/gtest.h>

using Dialog = DialogPIDevice;

TEST(PIDialog, ChecksTheValuesOfTheCamera)
{
    TestEngine engine;
    RegisterAllDriverDialogs();
    const int index = engine.devices.Add(DeviceType::PI);
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Dialog::IdAmbientTemperature).isEnabled());
            Click(dialog, Dialog::IdHasAmbientTemperature);
            Type(dialog, Dialog::IdAmbientTemperature, "25.5");
            Type(dialog, Dialog::IdSerialNumber, "12");
            Type(dialog, Dialog::IdEmissivity, "1.5");
            Click(dialog, IdOk);
            Type(dialog, Dialog::IdEmissivity, "0.9");
            Click(dialog, IdOk);
        })
        .OnMessage("0");
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_TRUE(FormatLocalLines(PIDriver::SettingsOf(GetDevice(index)))
                    .startsWith("320,240,0,50.000000,0.900000,1.000000,1,25.500000,0,0,0,0,0,0\r\n12\n\n"));
}
