#include "drivers/opc/ui/invalid_data_dialog.h"
#include "drivers/opc_ua/opc_ua_driver.h"
#include "drivers/opc_ua/ui/opc_ua_channel_dialog.h"
#include "engine/devices/table/device_types.h"
#include "support/opcua_server.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "toolkit/trees/x_tree_ctrl.h"

#include <QTabWidget>

namespace {

using Dialog = OPCUAChannelDialog;

class OpcUaChannelDialog : public testing::Test {
protected:
    /// Runs the steps in the dialog, each with its list, and gives the settings after OK.
    OPCUADeviceInfo Edit(const std::function<void(QWidget& dialog, XListCtrl& list)>& steps)
    {
        Dialog dialog(index, settings, false);
        user.OnDialog([&](QWidget& window) {
            steps(window, Control<XListCtrl>(window, Dialog::IdReadList));
            Click(window, IdOk);
        });
        EXPECT_EQ(dialog.DoModal(), IdOk);
        return dialog.Settings();
    }

    TestEngine engine;
    const int index = engine.devices.Add(DeviceType::OPCUA);
    OPCUADeviceInfo settings;
    DialogDriver user;
    ScriptedPrompts prompts;
};

TEST_F(OpcUaChannelDialog, KeepsTypedTextsOverEveryChangeOfTheList)
{
    const opcua::NodeId node{1, 5u};
    settings.readChannels = {{.name = "1", .tag = "a", .nodeId = node, .rawHigh = 1.0 / 3},
                             {.name = "2", .tag = "b", .nodeId = node},
                             {.name = "3", .tag = "c", .nodeId = node}};
    const OPCUADeviceInfo edited = Edit([&](QWidget& dialog, XListCtrl& list) {
        TypeIntoCell(list, 0, 1, "Level");
        TypeIntoCell(list, 2, 2, "d");
        list.SetCellCheck(1, 0, 1);
        Click(dialog, Dialog::IdRemove);
        TypeIntoCell(list, 1, 5, "1,5");
        prompts.inputs = {"2,1"};
        Click(dialog, Dialog::IdAddManually);
        TypeIntoCell(list, 1, 1, "new");
        prompts.files = {{TestPath("missing/list.txt")}};
        Click(dialog, Dialog::IdExport);
        EXPECT_EQ(prompts.shown.size(), 1) << "a failed export";
        prompts.files = {{TestPath("list.txt")}};
        Click(dialog, Dialog::IdExport);
        WriteTestFile(TestPath("own.txt"), "Temperature 1;e\r\nTemperature 2;f\r\n");
        prompts.files = {{TestPath("own.txt")}};
        prompts.inputs = {"4"};
        Click(dialog, Dialog::IdImport);
    });
    ASSERT_EQ(edited.readChannels.size(), 5u);
    EXPECT_EQ(edited.readChannels[0],
              (OPCUAChannelInfo{.name = "Level", .tag = "a", .nodeId = node, .rawHigh = 1.0 / 3}));
    EXPECT_EQ(edited.readChannels[1], (OPCUAChannelInfo{.name = "new"}));
    EXPECT_EQ(edited.readChannels[2], (OPCUAChannelInfo{.name = "3", .tag = "d", .rawLow = 1.5}));
    EXPECT_EQ(edited.readChannels[3].name + edited.readChannels[4].name, "TemperaturTemperatu2")
        << "as projects know it";
    EXPECT_EQ(ReadTestFile(TestPath("list.txt")), "Level;a;0;0\r\nnew;;0;0\r\n3;d;0;0\r\n");

    Dialog locked(index, settings, true);
    user.OnDialog([](QWidget& dialog) {
        for (const int id : {+IdOk, +Dialog::IdAddFromServer, +Dialog::IdImport, +Dialog::IdRemoveAll})
            EXPECT_FALSE(Control(dialog, id).isEnabled()) << id;
        Click(dialog, IdCancel);
    });
    locked.DoModal();
}

TEST_F(OpcUaChannelDialog, PicksNodesToWriteAndReplacesThem)
{
    OpcUaServer server;
    settings.access.serverUrl = server.Url();
    settings.writeChannels = {{.name = "Valve", .tag = "old"}};
    const auto pick = [](const QString& name, int image) {
        return [=](QWidget& dialog) {
            auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
            const auto find = [&tree](const QString& text) {
                return tree.findItems(text, Qt::MatchExactly | Qt::MatchRecursive).constFirst();
            };
            tree.expandItem(find("Plant"));
            tree.expandItem(find("Types"));
            EXPECT_EQ(XTreeCtrl::GetItemImage(find(name)), image) << name.toStdString();
            tree.scrollToItem(find(name));
            QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(find(name)).center());
            Click(dialog, IdOk);
        };
    };
    constexpr int Writable = 2;
    constexpr int Protected = 3;
    const OPCUADeviceInfo edited = Edit([&](QWidget& dialog, XListCtrl&) {
        Control<QTabWidget>(dialog, Dialog::IdTabs).setCurrentIndex(1);
        auto& list = Control<XListCtrl>(dialog, Dialog::IdWriteList);
        list.SetCellCheck(0, 0, 1);
        user.OnDialog(pick("Fixed", Protected));
        Click(dialog, Dialog::IdReplaceFromServer);
        prompts.inputs = {"1"};
        user.OnDialog(pick("Byte", Writable));
        Click(dialog, Dialog::IdAddFromServer);
    });
    ASSERT_EQ(edited.writeChannels.size(), 2u);
    EXPECT_EQ(edited.writeChannels[0].tag, "Plant\\Types\\Byte");
    EXPECT_EQ(edited.writeChannels[1].name, "Valve");
    EXPECT_EQ(edited.writeChannels[1].nodeId.ToString(), "ns=1;s=Fixed");

    server.Stop();
    Edit([&](QWidget& dialog, XListCtrl&) { Click(dialog, Dialog::IdAddFromServer); });
    EXPECT_EQ(prompts.shown.last(), "Cannot connect to OPC server!");
}

TEST_F(OpcUaChannelDialog, TheTreeHasEachPartOfANodeInItsPlace)
{
    OpcUaServer server;
    settings.access.serverUrl = server.Url();
    const OPCUADeviceInfo edited = Edit([&](QWidget& channels, XListCtrl&) {
        user.OnDialog([](QWidget& dialog) {
            auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
            for (const char* name : {"Plant", "Boiler", "Zones", "Burner", "Pump", "Speed"}) {
                const QList<QTreeWidgetItem*> found = tree.findItems(name, Qt::MatchExactly | Qt::MatchRecursive);
                ASSERT_EQ(found.size(), 1) << name;
                tree.expandItem(found.first());
                tree.scrollToItem(found.first());
                QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(found.first()).center());
            }
            Click(dialog, IdOk);
        });
        Click(channels, Dialog::IdAddFromServer);
    });
    EXPECT_EQ(TagsOf(edited.readChannels), QStringList("Plant\\Boiler\\Pump\\Speed"));
}

TEST_F(OpcUaChannelDialog, EditsTheDefinitionsOfInvalidData)
{
    OPCUAInvalidDataInfo definitions;
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, DialogOPCDataDefinition::IdErrorEnabled);
        Type(dialog, DialogOPCDataDefinition::IdErrorValue, "-999,5");
        Type(dialog, DialogOPCDataDefinition::IdOutputOnNoValue, "7");
        Click(dialog, IdOk);
    });
    EXPECT_EQ(DialogOPCDataDefinition(definitions).DoModal(), IdOk);
    EXPECT_EQ(definitions.StatusOf(-999.5f), ValueStatus::Error);
    EXPECT_EQ(definitions.overflowValue, 1e30f);
    EXPECT_EQ(definitions.Substitute(ValueStatus::NoData), 7);
}

} // namespace
