#include "drivers/wits/ui/wits_device_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/ui/driver_dialog_list.h"
#include "drivers/wits/wits_driver.h"
#include "drivers/wits/wits_server.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "toolkit/controls/x_tab_ctrl.h"
#include "toolkit/lists/dialogs/check_box_select.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using Dialog = DialogWITSDevice;
using Column = WITSItemListCtrl::Column;

namespace {

class WITSDialog : public testing::Test {
protected:
    WITSDialog() { RegisterAllDriverDialogs(); }
    ~WITSDialog() override { SendDeviceCommand(DEV_CMD_SHUTDOWN, index); }

    WITSDeviceInfo& Settings() { return WITSDriver::SettingsOf(GetDevice(index)); }

    static std::vector<int> Codes(const std::vector<WITSItemInfo>& items)
    {
        std::vector<int> codes;
        for (const WITSItemInfo& item : items)
            codes.push_back(item.code);
        return codes;
    }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    TcpPeer peer;
    const int index = WireToTcp(engine.devices.Add(DeviceType::WITS, 0), peer);
};

TEST_F(WITSDialog, AScanFindsWhatTheSystemSends)
{
    Settings().readItems = {{.code = 110}};
    peer.greeting = "&&\r\n0113 2.5\r\n01081\r\n01082\r\n9999x\r\n!!\r\n";
    peer.Serve([](const QByteArray&) { return ""; });
    user.OnDialog([this](QWidget& dialog) {
        Click(dialog, Dialog::IdScan);
        const auto& list = Control<XListCtrl>(dialog, Dialog::IdItems);
        ASSERT_FALSE(Control(dialog, IdOk).isEnabled()) << prompts.shown.join('\n').toStdString();
        EXPECT_TRUE(Eventually([&] {
            FireTimers(dialog);
            return list.GetItemCount() == 3;
        }));
        EXPECT_EQ(list.GetCellText(0, Column::Id), "0108");
        EXPECT_EQ(list.GetCellText(0, Column::Data), "2");
        Press(dialog, Qt::Key_Escape);
        EXPECT_TRUE(dialog.isVisible());
        Click(dialog, Dialog::IdScan);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_THAT(Codes(Settings().readItems), ElementsAre(108, 110, 113));
    EXPECT_EQ(GetDevice(index).channels, 3);
    EXPECT_EQ(GetDevice(index).timeout, LongTimeout);
    EXPECT_THAT(GetDevice(index).channelNames, ElementsAre("01DEPTBITM", "01DEPTMEAS", "01ROPA"));
}

TEST_F(WITSDialog, AScanListensAsAServer)
{
    platform::TcpListener listener;
    listener.Listen(TcpPeer::Address, 0);
    Settings().mode = WITSMode::Server;
    Settings().port = listener.Port();
    listener.Close();
    user.OnDialog([this](QWidget& dialog) {
        Click(dialog, Dialog::IdScan);
        platform::TcpSocket system;
        system.Create();
        system.BeginConnect(TcpPeer::Address, Settings().port);
        ASSERT_EQ(system.WaitConnected(TcpPeer::Patience), platform::ConnectProgress::Connected);
        system.Write("&&\r\n01081\r\n!!\r\n", TcpPeer::Patience);
        EXPECT_TRUE(Eventually([&] {
            FireTimers(dialog);
            return Control<XListCtrl>(dialog, Dialog::IdItems).GetItemCount() == 1;
        }));
        // A measurement that starts meanwhile gets all that comes from then on.
        GetDevice(index).inUse = true;
        system.Write("&&\r\n01082\r\n!!\r\n", TcpPeer::Patience);
        EXPECT_TRUE(Eventually([&] {
            FireTimers(dialog);
            return Settings().running.server->received.TakeAll().contains("01082");
        }));
        GetDevice(index).inUse = false;
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_TRUE(Settings().readItems.empty());
}

TEST_F(WITSDialog, ItemsComeFromTheCatalogue)
{
    Settings().readItems = {{.code = 110}};
    Settings().writeItems = {{.code = 108}, {.code = 120}};
    const int other = WireToTcp(engine.devices.Add(DeviceType::WITS, 0), peer);
    user.OnDialog([](QWidget& dialog) {
            Control<XTabCtrl>(dialog, Dialog::IdTabs).setCurrentIndex(1);
            ClickCellAt(Control<XListCtrl>(dialog, Dialog::IdItems), 0, Column::Number);
            Click(dialog, Dialog::IdDelete);
            Click(dialog, Dialog::IdInsert);
            Click(dialog, Dialog::IdServer);
            Type(dialog, Dialog::IdPort, "20123");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            auto& list = Control<XListCtrl>(dialog, XCheckBoxSelect::IdList);
            EXPECT_EQ(list.GetItemCount(), 45);
            for (const int row : {20, 19, 8})
                list.SetCellCheck(row, 0, 1);
            Click(dialog, IdOk);
        });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_THAT(Codes(Settings().readItems), ElementsAre(110));
    EXPECT_THAT(Codes(Settings().writeItems), ElementsAre(109, 120, 121));
    ASSERT_TRUE(Settings().running.server);
    EXPECT_EQ(Settings().running.server->Port(), 20123);
    EXPECT_TRUE(prompts.shown.isEmpty()) << "a server does not use the interface that another device has, too";

    GetDevice(other).active = false;
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, Dialog::IdClient);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_FALSE(Settings().running.server);
}

} // namespace
