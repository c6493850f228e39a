#include "drivers/topass/ui/topass_device_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/topass/topass_driver.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/topass_unit.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/trees/x_tree_ctrl.h"

#include <gtest/gtest.h>

using Dialog = DialogToPassDevice;

TEST(ToPassDialog, TakesTheChannelsFromTheUnit)
{
    RegisterAllDriverDialogs();
    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    TcpPeer peer;
    ToPassUnit unit{{{"Oven", {{"1", "%B0C", "21.5"}, {"2", "%B0C", "22.5"}}}, {"Bath", {{"pH", "", "7"}}}}};
    peer.Serve([&unit](const QByteArray& request) { return unit.Answer(request); });
    const int index = WireToTcp(engine.devices.Add(DeviceType::TOPASS), peer);

    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([&](QWidget& dialog) {
        Click(dialog, Dialog::IdAutoDetect);
        const auto& tree = Control<XTreeCtrl>(dialog, Dialog::IdTree);
        ASSERT_EQ(tree.topLevelItemCount(), 2);
        EXPECT_EQ(tree.topLevelItem(1)->child(0)->text(0), "pH");
        Click(dialog, Dialog::IdAutoDetect);
        // One unit text makes a difference, which the user declines.
        unit.subDevices[0].channels[1].unit = "K";
        Click(dialog, Dialog::IdAutoDetect);
        peer.Vanish();
        Click(dialog, Dialog::IdAutoDetect);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(prompts.shown.filter("different configuration").size(), 2);
    EXPECT_EQ(prompts.shown.filter("are equal").size(), 1);
    EXPECT_EQ(prompts.shown.last(), "Connection failed!");
    EXPECT_EQ(GetDevice(index).channels, 3);
    EXPECT_EQ(ToPassDriver::SettingsOf(GetDevice(index)).devices[0].channels[1].unit, "°C");
}
