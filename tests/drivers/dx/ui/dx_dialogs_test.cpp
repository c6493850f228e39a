#include "drivers/dx/ui/dx_commands_dialog.h"
#include "drivers/dx/ui/dx_device_dialog.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/ui/interface_dialog.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/audit/audit_trail.h"
#include "support/audit_lines.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "toolkit/lists/x_list_ctrl.h"

#include "../dx_rig.h"
#include "engine/devices/table/device_types.h"

#include <QTreeWidget>

using testing::ElementsAre;

namespace {

class DXDialogs : public DXRig {
protected:
    DXDialogs()
    {
        RegisterAllDriverDialogs();
        TheAuditTrail().SetActive(true);
        Connect();
    }

    DialogDriver windows;
};

TEST_F(DXDialogs, DetectTheConfigurationAndStoreWhatTheyShow)
{
    Edit([](DXRecorder& each) { each.channels = {{1}, {2}, {3}, {101}}; });
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DXDeviceDialog::IdMath);
            Click(dialog, DXDeviceDialog::IdDetect);
            Control<XListCtrl>(dialog, DXDeviceDialog::IdCommInputs).SelectCellComboEntry(2, 1, 1);
            Click(dialog, DXDeviceDialog::IdStopForClock);
            Click(dialog, DXDeviceDialog::IdDetect);
            Click(dialog, DXDeviceDialog::IdInfo);
            Click(dialog, IdOk);
        })
        .OnMessage("different configuration")
        .OnMessage("are equal")
        .OnMessage("MAKER,DX2000");
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(device().channels, 3);
    EXPECT_EQ(Settings().mathCount, 12);
    EXPECT_EQ(Settings().password, "0");
    EXPECT_EQ(Settings().commInputUse[2], CommInputUse::DigitalOutput);
    EXPECT_TRUE(Settings().options.Has(DXOption::SetClockWhileRecording));
}

TEST_F(DXDialogs, CancelTakesBackWhatADetectionHasChanged)
{
    Edit([](DXRecorder& each) { each.model = "DX1000"; });
    Settings().userName = "admin";
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DXDeviceDialog::IdDetect);
            EXPECT_EQ(dialog.windowTitle(), "DX1000 - 1");
            EXPECT_EQ(Control<XListCtrl>(dialog, DXDeviceDialog::IdCommInputs).GetItemCount(), 24);
            Type(dialog, DXDeviceDialog::IdLogin, "joe");
            Click(dialog, DXDeviceDialog::IdTest);
            Click(dialog, IdCancel);
        })
        .OnMessage("are equal")
        .OnMessage("Test connection failed");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(device().type, DeviceType::DX2000);
    EXPECT_EQ(device().name, "DX2000 - 1");
    EXPECT_EQ(Settings().userName, "admin");
}

TEST_F(DXDialogs, CommandsAndBatchSettingsReachTheRecorder)
{
    recorder.settings = {{"BA", "Pump  ,Miller,Smith"}, {"BB", "Oak ,7,ON,BATCH"}};
    recorder.answers = {{"BA?", "EA\r\nBAPump  ,Miller,Smith\r\nEN\r\n"}, {"BB?", "EA\r\nBBOak ,7,ON,BATCH\r\nEN\r\n"}};
    recorder.TakeCommands();
    windows
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DialogDXCommands::IdComputationStart);
            Click(dialog, DialogDXCommands::IdAcknowledge);
            Click(dialog, DialogDXCommands::IdBatchSettings);
            Click(dialog, DialogDXCommands::IdSendText);
            Click(dialog, IdOk);
        })
        .OnMessage("Command sent")
        .OnMessage("Command sent")
        .OnDialog([](QWidget& dialog) {
            EXPECT_EQ(TextOf(dialog, DialogDXBatchSettings::IdBatch), "Oak");
            Type(dialog, DialogDXBatchSettings::IdSecondHeader, "Jones,TL2");
            Type(dialog, DialogDXBatchSettings::IdLot, "12");
            Click(dialog, IdOk);
        })
        .OnMessage("Command sent")
        .OnDialog([](QWidget& dialog) {
            dialog.findChild<QLineEdit*>()->setText("XX1");
            Click(dialog, IdOk);
        })
        .OnMessage("E1 002");
    ShowDeviceCommands(index);
    EXPECT_THAT(recorder.TakeCommands({"TL", "AK", "BA", "BB", "XX"}),
                ElementsAre("TL0", "AK0", "BA?", "BB?", "BAPump,Jones TL2,Smith", "BBOak,12,ON,BATCH", "XX1"));
    EXPECT_THAT(AuditLines(AuditAction::CommandSent),
                ElementsAre("DX2000 - 1: Computation start", "DX2000 - 1: Alarm acknowledge"));
}

TEST_F(DXDialogs, CopyFilesOfTheMemoryOutOfTheTree)
{
    const QByteArray line = "0001 24/12/24 13:05:09 12345 ";
    recorder.directories = {{"ME DIR,/MEM0/DATA/*.DAD", {line + "a.DAD", line + "b.DAD"}},
                            {"ME DIR,/MEM0/DATA/*.DSD", {}},
                            {"ME DIR,/MEM0/DATA/*.DAE", {}},
                            {"ME DIR,/MEM0/DATA/*.DSE", {}},
                            {"ME DIR,/DRV0/", {"24/12/24 <DIR> DATA0"}},
                            {"ME DIR,/DRV0/DATA0/*.*", {line + "a.DAD"}}};
    recorder.files = {{"ME GET,/MEM0/DATA/a.DAD", "first"}, {"ME GET,/DRV0/DATA0/a.DAD", "second"}};
    ScriptedPrompts prompts;
    prompts.files = {{TestFolder()}, {TestFolder()}};
    const auto chooseAll = [](QWidget& dialog) {
        auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
        tree.expandAll();
        for (QTreeWidgetItem* item : tree.findItems("a.DAD", Qt::MatchExactly | Qt::MatchRecursive))
            QTest::mouseClick(tree.viewport(), Qt::LeftButton, Qt::ControlModifier, tree.visualItemRect(item).center());
        Click(dialog, XTreeSelect::IdSecondButton);
    };
    windows.OnDialog(chooseAll);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_DOWNLOAD, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(ReadTestFile(TestPath("a.DAD")) + ReadTestFile(TestPath("a_2.DAD")), "firstsecond");
    EXPECT_TRUE(prompts.shown.isEmpty()) << prompts.shown.join('\n').toStdString();

    Edit([](DXRecorder& each) { each.output = "SERIAL"; });
    SendDeviceCommand(DEV_CMD_DOWNLOAD, index);
    EXPECT_EQ(prompts.shown.size(), 2) << "the wrong interface, and that the recorder is not ready";
}

} // namespace
