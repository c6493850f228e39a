#include "drivers/easybus/ui/eb_device_dialog.h"

#include "../easybus_rig.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/ui/driver_dialog_list.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/lists/x_list_ctrl.h"

using testing::ElementsAre;

namespace {

class EBDeviceDialog : public EasybusRig {
protected:
    EBDeviceDialog()
    {
        RegisterAllDriverDialogs();
        device.channels = 0;
    }

    DialogDriver windows;
};

TEST_F(EBDeviceDialog, DetectsTheModuleAndChangesItsInterval)
{
    windows
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, DialogEBDevice::IdChangeInterval).isVisible());
            Click(dialog, DialogEBDevice::IdAutoDetect);
            EXPECT_EQ(Control<XListCtrl>(dialog, DialogEBDevice::IdInformation).GetItemCount(), 3);
            Click(dialog, DialogEBDevice::IdChangeInterval);
            Click(dialog, IdOk);
        })
        .OnMessage("different configuration")
        .OnMessage("buffer will be cleared")
        .OnDialog([](QWidget& dialog) {
            dialog.findChild<QLineEdit*>()->setText("3");
            Click(dialog, IdOk);
        });
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(device.channels, 1);
    EXPECT_EQ(device.serial, "12345678");
    EXPECT_EQ(module.interval, 5);
    const QByteArrayList requests = module.TakeRequests();
    EXPECT_THAT(requests.last(5), ElementsAre("229", "227:0000", "227:e000", "226:0005", "227:c000"));
}

TEST_F(EBDeviceDialog, CancelKeepsTheOldModule)
{
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DialogEBDevice::IdAutoDetect);
            Click(dialog, IdCancel);
        })
        .OnMessage("different configuration");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_TRUE(EasybusDriver::SettingsOf(device).channels.empty());
    EXPECT_EQ(device.serial, "");
}

} // namespace
