#include "common/connector.h"
#include "common/system/program_state.h"
#include "drivers/opc_da/opc_da_driver.h"
#include "drivers/opc_da/opc_da_library.h"
#include "drivers/opc_da/ui/opc_da_channel_dialog.h"
#include "drivers/opc_da/ui/opc_da_device_dialog.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/remote_client.h"
#include "support/opc_da_server.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "toolkit/dialogs/x_tree_select.h"

#include <QScopeGuard>
#include <QTabWidget>

namespace {

using Dialog = OPCChannelDialog;

class OpcDaChannelDialog : public testing::Test {
protected:
    OpcDaChannelDialog()
    {
        server->items = {{"Line.Tank.Level", {ZELK_OPC_REAL}}, {"Line.Tank.Name", {ZELK_OPC_TEXT}}, {"Top", {}}};
        settings.access = AccessTo(OPCListRemoteServers("press").at(0)).value();
    }

    /// Runs the steps in the dialog, each with its list, and gives the settings after OK.
    OPCDeviceSettings Edit(const std::function<void(QWidget& dialog, XListCtrl& list)>& steps)
    {
        Dialog dialog(index, settings, false);
        user.OnDialog([&](QWidget& window) {
            steps(window, Control<XListCtrl>(window, Dialog::IdReadList));
            Click(window, IdOk);
        });
        EXPECT_EQ(dialog.DoModal(), IdOk);
        return dialog.Settings();
    }

    static DialogDriver::Step Pick(const QStringList& names)
    {
        return [names](QWidget& dialog) {
            auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
            tree.expandAll();
            for (const QString& name : names) {
                QTreeWidgetItem* item = tree.findItems(name, Qt::MatchExactly | Qt::MatchRecursive).constFirst();
                tree.scrollToItem(item);
                QTest::mouseClick(tree.viewport(), Qt::LeftButton,
                                  name == names.first() ? Qt::NoModifier : Qt::ControlModifier,
                                  tree.visualItemRect(item).center());
            }
            Click(dialog, IdOk);
        };
    }

    TestEngine engine;
    const int index = engine.devices.Add(DeviceType::OPC);
    const OpcDaServer server;
    OPCDeviceSettings settings;
    DialogDriver user;
    ScriptedPrompts prompts;
};

TEST_F(OpcDaChannelDialog, TakesItemsFromTheServerOnceEach)
{
    settings.readItems = {{.itemId = "Line.Tank.Name"}, {.itemId = "old"}};
    const OPCDeviceSettings edited = Edit([&](QWidget& dialog, XListCtrl& list) {
        list.SetCellCheck(0, 2, 1);
        prompts.inputs = {"1"};
        user.OnDialog(Pick({"Level", "Name"}));
        Click(dialog, Dialog::IdAddFromServer);
        list.SetCellCheck(2, 0, 1);
        user.OnDialog(Pick({"Level"}));
        Click(dialog, Dialog::IdReplaceFromServer);
        EXPECT_EQ(prompts.shown.last(), "Item already exists!");
        user.OnDialog(Pick({"Top"}));
        Click(dialog, Dialog::IdReplaceFromServer);
        server->hasItemList = false;
        Click(dialog, Dialog::IdAddFromServer);
        EXPECT_TRUE(prompts.shown.last().contains("added manually"));
    });
    EXPECT_EQ(
        edited.readItems,
        (OPCChannels{{.itemId = "Line.Tank.Level"}, {.itemId = "Line.Tank.Name", .trigger = true}, {.itemId = "Top"}}));
    EXPECT_EQ(server->created, 1);
    EXPECT_EQ(server->servers, 0);
}

TEST_F(OpcDaChannelDialog, AddsAndRenamesByHand)
{
    const OPCDeviceSettings edited = Edit([&](QWidget& dialog, XListCtrl&) {
        Control<QTabWidget>(dialog, Dialog::IdTabs).setCurrentIndex(1);
        auto& list = Control<XListCtrl>(dialog, Dialog::IdWriteList);
        prompts.inputs = {"B", "1", "A", "1", "A", "1"}; // the last one is there already
        for (int item = 0; item < 3; ++item)
            Click(dialog, Dialog::IdAddManually);
        list.SetCellText(1, 2, "String");
        list.SetCellCheck(0, 0, 1);
        prompts.inputs = {"b"};
        Click(dialog, Dialog::IdRename);
        EXPECT_EQ(prompts.shown.last(), "Item already exists!");
        prompts.inputs = {"C"};
        Click(dialog, Dialog::IdRename);
    });
    EXPECT_EQ(edited.writeItems, (OPCChannels{{.itemId = "C"}, {.itemId = "B", .dataType = 1}}));
}

TEST_F(OpcDaChannelDialog, ADeviceInUseIsOnlyShownAndCanBeReconnected)
{
    DeviceInterfaceData& device = GetDevice(index);
    settings.readItems = {{.itemId = "Top"}};
    OPCDriver::SettingsOf(device) = settings;
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    device.inUse = true;
    server.Locked([](OpcPlant& plant) { plant.shutDown(); });
    EXPECT_TRUE(device.serverLost);

    user.OnDialog([](QWidget& dialog) {
            Click(dialog, OPCDeviceDialog::IdChannelConfiguration);
            EXPECT_FALSE(Control(dialog, OPCDeviceDialog::IdRemote).isEnabled());
            Click(dialog, OPCDeviceDialog::IdReconnect);
        })
        .OnDialog([](QWidget& dialog) {
            for (const int id : {+IdOk, +Dialog::IdAddFromServer, +Dialog::IdRename, +Dialog::IdRemoveAll})
                EXPECT_FALSE(Control(dialog, id).isEnabled()) << id;
            Click(dialog, IdCancel);
        });
    DeviceCommandBlock block(DEV_CMD_SETTINGS_DIALOG, index);
    EXPECT_EQ(OPCDeviceDialog(index, block).DoModal(), IdOk);
    engine.clock.Advance(12);
    EXPECT_TRUE(Eventually([&] { return !device.serverLost; }));
    device.inUse = false;
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST_F(OpcDaChannelDialog, TheDesktopOfAServiceHasThatReconnect)
{
    struct : RemoteClient {
        bool ZClientSendMessage(int, ZServMessage message, const RemotePayload& payload) override
        {
            sent.emplace_back(message, payload.value);
            return true;
        }
        std::vector<std::pair<ZServMessage, int>> sent;
    } service;
    const Connection<RemoteClient> connection(service);
    SetProgramMode(ProgramMode::ServiceClient);
    const auto backToNormal = qScopeGuard([] { SetProgramMode(ProgramMode::Normal); });
    GetDevice(index).inUseSecondary = true;
    GetDevice(index).lastStatus = DEV_STATUS_ERROR;
    user.OnDialog([](QWidget& dialog) { Click(dialog, OPCDeviceDialog::IdReconnect); });
    DeviceCommandBlock block(DEV_CMD_SETTINGS_DIALOG, index);
    EXPECT_EQ(OPCDeviceDialog(index, block).DoModal(), IdOk);
    EXPECT_EQ(service.sent, (std::vector{std::pair{ZSERV_MSG_START_OPC_BROWSE, index}}));
}

} // namespace
