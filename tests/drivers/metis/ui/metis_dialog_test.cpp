#include "drivers/kit/management/device_editing.h"
#include "drivers/metis/metis_driver.h"
#include "drivers/metis/ui/metis_device_dialog.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

#include <gtest/gtest.h>

using Dialog = DialogMetisDevice;

TEST(MetisDialog, OffersTheValuesOfTheSeriesAndNamesThePyrometer)
{
    constexpr int ComNumber = 8;
    TestEngine engine;
    RegisterAllDriverDialogs();
    PtyPeer line(ComNumber);
    line.Serve([](const QByteArray& request) { return request == "01ve\r" ? "30207\r" : "123\r"; }, "\r");
    const int index = WireToCom(engine.devices.Add(DeviceType::Metis), ComNumber, InterfaceType::RS422A);
    GetDevice(index).secAddress = 1;
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Dialog::IdK1).isEnabled());
            Click(dialog, Dialog::IdInfo);
            Click(dialog, Dialog::IdTwoColours);
            Click(dialog, Dialog::IdK1);
            Click(dialog, Dialog::IdOneColour);
            EXPECT_FALSE(Control<QCheckBox>(dialog, Dialog::IdK1).isChecked());
            Click(dialog, Dialog::IdTwoColours);
            Click(dialog, Dialog::IdDensity);
            Type(dialog, Dialog::IdEmissivity, "101");
            Click(dialog, IdOk);
            Type(dialog, Dialog::IdEmissivity, "95");
            Choose(dialog, Dialog::IdExpositionTime, "9.99s");
            Click(dialog, IdOk);
        })
        .OnMessage("Device type:\t3\nRevision:        \t207\nSerial number:\t123")
        .OnMessage("100");
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(GetDevice(index).channels, 2);
    EXPECT_EQ(FormatLocalLines(MetisDriver::SettingsOf(GetDevice(index))), "5,95,6,1,0,0,0,0,0\r\n1;0;0;0;1;\r\n");
}
