// A user attaches an OPC UA server, picks nodes from its tree and records them.

#include "drivers/opc/ui/invalid_data_dialog.h"
#include "drivers/opc_ua/ui/opc_ua_channel_dialog.h"
#include "drivers/opc_ua/ui/opc_ua_device_dialog.h"
#include "support/opcua_server.h"
#include "support/ui/list_driver.h"
#include "support/ui/modbus_steps.h"

#include <gmock/gmock.h>

namespace {

QTreeWidgetItem* Child(QTreeWidgetItem* parent, const QString& name)
{
    for (int index = 0; index < parent->childCount(); ++index) {
        if (parent->child(index)->text(0) == name)
            return parent->child(index);
    }
    throw std::runtime_error("no node " + name.toStdString());
}

/// Opens the folders of the path and picks the nodes in the last one.
DialogDriver::Step PickNodes(const QStringList& path, const QStringList& names)
{
    return [path, names](QWidget& dialog) {
        auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
        QTreeWidgetItem* folder = tree.invisibleRootItem();
        for (const QString& name : path) {
            folder = Child(folder, name);
            tree.expandItem(folder);
        }
        for (const QString& name : names) {
            QTreeWidgetItem* node = Child(folder, name);
            tree.scrollToItem(node);
            QTest::mouseClick(tree.viewport(), Qt::LeftButton,
                              name == names.first() ? Qt::NoModifier : Qt::ControlModifier,
                              tree.visualItemRect(node).center());
        }
        Click(dialog, IdOk);
    };
}

TEST(OpcUaJourney, NodesPickedFromTheTreeAreRecorded)
{
    OpcUaServer server;
    RunningProgram program;
    DialogDriver user;
    user.OnDialog(PickModel("OPCUA"))
        .OnDialog([&server](QWidget& dialog) {
            Type(dialog, DialogOpcUADevice::IdUrl, server.Url());
            Type(dialog, DialogOpcUADevice::IdTimeout, "20");
            Click(dialog, DialogOpcUADevice::IdChannelConfiguration);
            EXPECT_EQ(TextOf(dialog, DialogOpcUADevice::IdChannelCount), "3");
            Click(dialog, DialogOpcUADevice::IdTest);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Click(dialog, OPCUAChannelDialog::IdAddFromServer);
            auto& list = Control<XListCtrl>(dialog, OPCUAChannelDialog::IdReadList);
            EXPECT_EQ(list.GetCellText(2, 2), "Plant\\Types\\Numbers");
            TypeIntoCell(list, 0, 1, "Level");
            Click(dialog, IdOk);
        })
        .OnDialog(PickNodes({"Plant", "Types"}, {"Int16", "Double", "Numbers"}))
        .OnMessage("Connection to device is OK!");
    ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
    ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    const int index = DeviceCount() - 1;
    EXPECT_EQ(GetDevice(index).channelNames, QStringList({"Level", "2", "3_0", "3_1", "3_2"}));
    constexpr int AddressColumn = 4;
    EXPECT_EQ(FindOpenView<DMView>()->List().model()->index(index, AddressColumn).data().toString(), server.Url());

    const std::shared_ptr<CProject> project = StartProjectWith(user, index, program.example.Path("Boiler.pro"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 3; }, 30000));
    ScriptedPrompts answers;
    answers.answers = {REQ_CONFIRMED, REQ_CONFIRMED};
    ASSERT_TRUE(RunCommand(Cmd::Stop));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !project->IsMeasuring(); }, 30000));
    const DecodedFile file = DataFileDecoder({.channels = 5}).Decode(ReadTestFile(program.example.Path("Boiler.dat")));
    ASSERT_FALSE(file.blocks.empty());
    EXPECT_THAT(file.blocks.back().values,
                testing::ElementsAre(DecodedValue{0, -30000}, DecodedValue{0, -2.25f}, DecodedValue{0, 7},
                                     DecodedValue{0, 8}, DecodedValue{0, 9}));
}

} // namespace
