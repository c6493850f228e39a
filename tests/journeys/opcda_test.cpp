// A user attaches an OPC DA server through a library, picks items from its tree and records them.

#include "drivers/opc_da/opc_da_library.h"
#include "drivers/opc_da/ui/opc_da_channel_dialog.h"
#include "drivers/opc_da/ui/opc_da_device_dialog.h"
#include "engine/devices/config/config_text.h"
#include "support/opc_da_server.h"
#include "support/ui/modbus_steps.h"
#include "toolkit/dialogs/selection_dialogs.h"

#include <gmock/gmock.h>

namespace {

void PickAllItems(QWidget& dialog)
{
    auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
    tree.expandAll();
    for (const char* name : {"Level", "Name"}) {
        const QTreeWidgetItem* item = tree.findItems(name, Qt::MatchExactly | Qt::MatchRecursive).constFirst();
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, Qt::ControlModifier, tree.visualItemRect(item).center());
    }
    Click(dialog, IdOk);
}

TEST(OpcDaJourney, ItemsPickedFromTheServerAreRecorded)
{
    RunningProgram program;
    const OpcDaServer server;
    server->items = {{"Tank.Level", {ZELK_OPC_REAL, 1.5}}, {"Tank.Name", {ZELK_OPC_TEXT, 0, "7 bar"}}};
    DialogDriver user;
    user.OnDialog(PickModel("OPCDA"))
        .OnMessage("OPC Server?")
        .OnDialog([](QWidget& dialog) {
            Choose(dialog, XSWDialog::IdList, "The plant");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            EXPECT_EQ(TextOf(dialog, OPCDeviceDialog::IdServerName), "The plant");
            EXPECT_FALSE(Control(dialog, OPCDeviceDialog::IdReconnect).isEnabled());
            Type(dialog, OPCDeviceDialog::IdTimeout, "20");
            Type(dialog, OPCDeviceDialog::IdRestartDelay, "-5");
            Click(dialog, OPCDeviceDialog::IdChannelConfiguration);
            EXPECT_EQ(TextOf(dialog, OPCDeviceDialog::IdChannelCount), "2");
            Click(dialog, OPCDeviceDialog::IdTest);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Click(dialog, OPCChannelDialog::IdAddFromServer);
            Click(dialog, IdOk);
        })
        .OnDialog(PickAllItems)
        .OnMessage("Connection to device is OK!");
    ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
    ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    const int index = DeviceCount() - 1;
    EXPECT_TRUE(FormatDeviceConfiguration().contains("7,0,0.0,0,0,0,0"));

    const std::shared_ptr<CProject> project = StartProjectWith(user, index, program.example.Path("Boiler.pro"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 3; }, 30000));
    ScriptedPrompts answers;
    answers.answers = {REQ_CONFIRMED, REQ_CONFIRMED};
    ASSERT_TRUE(RunCommand(Cmd::Stop));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !project->IsMeasuring(); }, 30000));
    const DecodedFile file = DataFileDecoder({.channels = 2}).Decode(ReadTestFile(program.example.Path("Boiler.dat")));
    ASSERT_FALSE(file.blocks.empty());
    EXPECT_THAT(file.blocks.back().values, testing::ElementsAre(DecodedValue{0, 1.5f}, DecodedValue{0, 7}));
}

} // namespace
