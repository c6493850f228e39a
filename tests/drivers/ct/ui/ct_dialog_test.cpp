#include "drivers/ct/ct_driver.h"
#include "drivers/ct/ui/ct_device_dialog.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

#include <gtest/gtest.h>

using Dialog = DialogCTDevice;

TEST(CTDialog, ChoosesTheTemperaturesAndNamesTheThermometer)
{
    constexpr int ComNumber = 8;
    TestEngine engine;
    RegisterAllDriverDialogs();
    PtyPeer line(ComNumber);
    line.Serve(
        [](const QByteArray& request) { return QByteArray::fromHex(request.endsWith('\x0e') ? "0001c8" : "0102"); },
        "");
    const int index = WireToCom(engine.devices.Add(DeviceType::CT, 3), ComNumber, InterfaceType::RS422A);
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            Click(dialog, Dialog::IdInfo);
            Click(dialog, Dialog::IdTarget);
            Click(dialog, Dialog::IdBox);
            Click(dialog, IdOk);
        })
        .OnMessage("Firmware:\t00000258\nSerial number:\t00000456");
    ASSERT_TRUE(EditDeviceSettings(index));
    const std::array<bool, 3>& read = CTDriver::SettingsOf(GetDevice(index)).channelRead;
    EXPECT_EQ(read, (std::array{false, false, true}));

    // A test goes by what has been typed.
    user.OnDialog([&read](QWidget& dialog) {
            Click(dialog, Dialog::IdHead);
            Click(dialog, Dialog::IdTest);
            EXPECT_EQ(read, (std::array{false, true, true}));
            Click(dialog, IdCancel);
        })
        .OnMessage("OK");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(read, (std::array{false, false, true}));
}
