#include "drivers/kit/ui/insert_channels_dialog.h"
#include "drivers/s7/s7_driver.h"
#include "drivers/s7/ui/s7_device_dialog.h"
#include "drivers/s7/ui/s7_list_ctrl.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"

#include <QApplication>
#include <QHeaderView>
#include <QListWidget>
#include <QTabWidget>

namespace {

using Dialog = DialogS7Device;

class S7DeviceDialog : public testing::Test {
protected:
    void Edit(const std::function<void(QWidget& dialog, XListCtrl& list)>& steps, int button = IdOk)
    {
        user.OnDialog([=](QWidget& window) {
            steps(window, Control<XListCtrl>(window, Dialog::IdReadList));
            Click(window, button);
        });
        EXPECT_EQ(Dialog(index).DoModal(), button);
    }

    TestEngine engine;
    const int index = engine.devices.Add(DeviceType::S7);
    S7DeviceInfo& settings = S7Driver::SettingsOf(GetDevice(index));
    DialogDriver user;
    ScriptedPrompts prompts;
};

TEST_F(S7DeviceDialog, InsertsEditsAndImportsChannels)
{
    settings.readChannels = {{.area = S7Area::Flags, .address = 10, .type = S7DataType::DWord}};
    WriteTestFile(TestPath("list.seq"), "1\tE 0.3\tStart\r\n");
    Edit([&](QWidget& dialog, XListCtrl& list) {
        user.OnDialog([](QWidget& insert) {
            EXPECT_EQ(TextOf(insert, DialogInsertChannels::IdAddress), "14");
            Type(insert, DialogInsertChannels::IdCount, "3");
            Choose(insert, DialogInsertChannels::IdFormat, "WORD");
            Click(insert, IdOk);
        });
        Click(dialog, Dialog::IdInsert);
        // Only a data block has a number, and only bits and strings have an N.
        ClickCellAt(list, 1, S7ListCtrl::BlockCell);
        EXPECT_FALSE(list.IsEditing());
        list.SetCellCheck(1, 0, 1);
        list.SetCellCheck(2, 0, 1);
        prompts.choices = {3};
        emit list.horizontalHeader()->sectionClicked(S7ListCtrl::AreaCell);
        TypeIntoCell(list, 1, S7ListCtrl::BlockCell, "7");
        prompts.inputs = {"-5"};
        emit list.horizontalHeader()->sectionClicked(S7ListCtrl::AddressCell);
        prompts.choices = {0};
        emit list.horizontalHeader()->sectionClicked(S7ListCtrl::TypeCell);
        TypeIntoCell(list, 2, S7ListCtrl::BitOrLengthCell, "6");
        prompts.files = {{TestPath("list.seq")}};
        prompts.inputs = {"1"};
        Click(dialog, Dialog::IdImport);
    });
    EXPECT_EQ(settings.readChannels, (S7Channels{
                                         {.type = S7DataType::Bit, .bitOrLength = 3, .tag = "Start"},
                                         {.area = S7Area::Flags, .address = 10, .type = S7DataType::DWord},
                                         {.area = S7Area::DataBlock, .dataBlock = 7, .type = S7DataType::Bit},
                                         {.area = S7Area::DataBlock, .type = S7DataType::Bit, .bitOrLength = 6},
                                         {.area = S7Area::Flags, .address = 18},
                                     }));
    EXPECT_EQ(GetDevice(index).channels, 5);
}

TEST_F(S7DeviceDialog, ATypeThatIsChosenKeepsTheNumbersTypedBefore)
{
    settings.readChannels = {{.area = S7Area::DataBlock}};
    const auto chooseNext = [](XListCtrl& list, int column) {
        ClickCellAt(list, 0, column, true);
        auto* entries = QApplication::activePopupWidget()->findChild<QListWidget*>();
        QTest::keyClick(entries, Qt::Key_Down);
        QTest::keyClick(entries, Qt::Key_Return);
    };
    Edit([&](QWidget&, XListCtrl& list) {
        TypeIntoCell(list, 0, S7ListCtrl::BlockCell, "12");
        TypeIntoCell(list, 0, S7ListCtrl::AddressCell, "30");
        chooseNext(list, S7ListCtrl::TypeCell);
    });
    EXPECT_EQ(settings.readChannels,
              (S7Channels{{.area = S7Area::DataBlock, .dataBlock = 12, .address = 30, .type = S7DataType::Long}}));
}

TEST_F(S7DeviceDialog, KeepsASetupInAFileAndChangesNothingOnCancel)
{
    settings.readChannels = {{.address = 4, .unit = "bar"}};
    settings.writeChannels = {{.tag = "Valve"}};
    settings.cpuSlot = 3;
    const QString path = TestPath("plc.S7");
    Edit(
        [&](QWidget& dialog, XListCtrl& list) {
            prompts.files = {{path}};
            Click(dialog, Dialog::IdSave);
            TypeIntoCell(list, 0, S7ListCtrl::AddressCell, "9");
            Type(dialog, Dialog::IdCpuSlot, "5");
        },
        IdCancel);
    EXPECT_EQ(settings.readChannels[0].address, 4);
    EXPECT_EQ(settings.cpuSlot, 3);

    settings = {};
    Edit([&](QWidget& dialog, XListCtrl&) {
        prompts.files = {{path}};
        Click(dialog, Dialog::IdLoad);
        Control<QTabWidget>(dialog, Dialog::IdTabs).setCurrentIndex(1);
        EXPECT_EQ(Control<XListCtrl>(dialog, Dialog::IdWriteList).GetItemCount(), 1);
    });
    EXPECT_EQ(settings.cpuSlot, 3);
    EXPECT_EQ(settings.readChannels, (S7Channels{{.address = 4, .unit = "bar"}}));
    EXPECT_EQ(settings.writeChannels, (S7Channels{{.tag = "Valve"}}));
}

TEST_F(S7DeviceDialog, AProjectThatReadsABitDoesNotLoseItWithTheByteThatHoldsIt)
{
    settings.readChannels = {{.address = 3, .type = S7DataType::Byte}, {.address = 3, .type = S7DataType::Bit}};
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    const std::shared_ptr<CProject> project = engine.MakeProject(index);
    ASSERT_EQ(project->channels.Count(), 2);
    ASSERT_EQ(project->channels[1].settings.inputName, "2");
    prompts.answers = {REQ_CONFIRMED};
    Edit([](QWidget& dialog, XListCtrl& list) {
        list.SetCellCheck(0, 0, 1);
        Click(dialog, Dialog::IdDelete);
    });
    EXPECT_EQ(project->channels[0].settings.inputName, "");
    EXPECT_EQ(project->channels[1].settings.inputName, "1");
}

} // namespace
