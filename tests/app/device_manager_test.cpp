#include "devices/core/config/device_config_file.h"
#include "devices/core/io_lists/io_lists.h"
#include "devices/drivers/modbus/modbus_driver.h"
#include "devices/drivers/modbus/ui/modbus_device_dialog.h"
#include "devices/drivers/modbus/ui/modbus_list_ctrl.h"
#include "devices/manager/device_manager.h"
#include "devices/manager/dm_view.h"
#include "support/audit_lines.h"
#include "support/modbus_server.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/running_program.h"
#include "ui/toolkit/dialogs/x_tree_select.h"
#include "ui/toolkit/frames/view_commands.h"

#include <QHeaderView>
#include <QTreeWidget>

#include <gmock/gmock.h>

namespace {

using testing::Contains;
using testing::ElementsAre;
using Modbus = DialogModbusDevice;
using Insert = DialogModbusInsertChannels;

enum ReadColumn {
    MarkColumn,
    AddressColumn,
    TypeColumn,
    SignColumn,
    UnitColumn,
    TagColumn,
    MinimumColumn
};

DialogDriver::Step PickModel(const QString& model)
{
    return [model](QWidget& dialog) {
        auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
        QTreeWidgetItem* item = tree.findItems(model, Qt::MatchExactly | Qt::MatchRecursive).constLast();
        tree.scrollToItem(item);
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(item).center());
        Click(dialog, IdOk);
    };
}

DialogDriver::Step InsertRun(int count, int address, const QString& format)
{
    return [=](QWidget& dialog) {
        Type(dialog, Insert::IdCount, QString::number(count));
        Type(dialog, Insert::IdAddress, QString::number(address));
        Choose(dialog, Insert::IdFormat, format);
        Click(dialog, IdOk);
    };
}

class DeviceManager : public testing::Test {
protected:
    void SetUp() override
    {
        TheAuditTrail().SetActive(true);
        ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
        view = FindOpenView<DMView>();
        ASSERT_TRUE(view);
    }

    bool Run(CommandId id) { return TheCommandRegistry().Execute(id, &view->Commands()); }
    void Select(int row) { view->List().setCurrentIndex(view->List().model()->index(row, 0)); }

    int AddModbus(const DialogDriver::Step& edit, const std::vector<DialogDriver::Step>& innerDialogs)
    {
        DialogDriver user;
        user.OnDialog(PickModel("MODBUS")).OnDialog(edit);
        for (const DialogDriver::Step& step : innerDialogs)
            user.OnDialog(step);
        EXPECT_TRUE(Run(DeviceCmd::Add));
        return DeviceCount() - 1;
    }

    RunningProgram program;
    const int exampleDevices = DeviceCount();
    DMView* view = nullptr;
};

TEST_F(DeviceManager, AddsAModbusDeviceSetsItsRegistersAndTestsIt)
{
    ModbusServer server;
    server.SetHolding(9, {1, 2});
    {
        DialogDriver user;
        user.OnDialog(PickModel("MODBUS"))
            .OnDialog([](QWidget& dialog) {
                Click(dialog, Modbus::IdInterface);
                Choose(dialog, Modbus::IdUnit, "1");
                Click(dialog, Modbus::IdInsert);
                auto& list = Control<XListCtrl>(dialog, Modbus::IdReadList);
                TypeIntoCell(list, 1, UnitColumn, "bar");
                TypeIntoCell(list, 1, AddressColumn, "4x");
                Choose(dialog, Modbus::IdSerialFormat, "S/N Int32 swap");
                Type(dialog, Modbus::IdSerialRegister, "40010");
                Click(dialog, Modbus::IdTest);
                Click(dialog, IdOk);
            })
            .OnDialog([&](QWidget& dialog) {
                Type(dialog, InterfaceDialog::IdNetAddress, "127.0.0.1");
                Type(dialog, InterfaceDialog::IdNetPort, QString::number(server.Port()));
                Type(dialog, InterfaceDialog::IdTimeout, "20,5");
                Click(dialog, IdOk);
            })
            .OnDialog(InsertRun(3, 40001, "INT32"))
            .OnMessage("Connection to device is OK!");
        ASSERT_TRUE(Run(DeviceCmd::Add));
    }
    ASSERT_EQ(view->List().model()->rowCount(), exampleDevices + 1);
    EXPECT_THAT(AuditLines(AuditAction::DeviceAdded), ElementsAre("MODBUS - 1"));

    DeviceInterfaceData& device = GetDevice(exampleDevices);
    device.driverSettings.reset();
    ASSERT_TRUE(LoadDeviceConfiguration(DeviceScope::NotInUse));
    const std::vector<ModbusChannelInfo>& registers = ModbusDriver::SettingsOf(device).readList;
    ASSERT_EQ(registers.size(), 3u);
    EXPECT_EQ(registers[1], (ModbusChannelInfo{.address = 40003, .format = ModbusFormat::INT32, .unit = "bar"}));
    EXPECT_THAT(device.channelNames, ElementsAre("1", "2", "3"));
    EXPECT_EQ(device.serial, "65538");
    EXPECT_EQ(device.timeout.load(), 20.5);

    ScriptedPrompts user;
    Select(exampleDevices);
    ASSERT_TRUE(Run(DeviceCmd::Test));
    server.Stop();
    ASSERT_TRUE(Run(DeviceCmd::Test));
    ASSERT_EQ(user.shown.size(), 2);
    EXPECT_TRUE(user.shown[0].contains("Connection to device is OK!"));
    EXPECT_TRUE(user.shown[1].contains("Test connection failed!"));
}

TEST_F(DeviceManager, RefusesATypeWithoutDriverAndForgetsACancelledDevice)
{
    {
        DialogDriver user;
        user.OnDialog(PickModel("DX200")).OnMessage("no driver for devices of the type DX200");
        ASSERT_TRUE(Run(DeviceCmd::Add));
    }
    AddModbus([](QWidget& dialog) { Click(dialog, IdCancel); }, {});
    EXPECT_EQ(DeviceCount(), exampleDevices);
}

TEST_F(DeviceManager, ModbusListsFollowTheirTypeAndSurviveASetupFile)
{
    const auto edit = [](QWidget& dialog) {
        Click(dialog, Modbus::IdInsert);
        auto& list = Control<XListCtrl>(dialog, Modbus::IdReadList);
        EXPECT_EQ(list.GetCellText(0, MinimumColumn), "---");
        ScriptedPrompts user;
        const QString file = TestFolder() + "/meter.mod";
        user.choices = {static_cast<int>(ModbusFormat::INT)};
        user.files = {{file}, {file}};
        list.SetCellCheck(1, MarkColumn, 1);
        emit list.horizontalHeader()->sectionClicked(TypeColumn);
        EXPECT_EQ(list.GetCellText(1, SignColumn), "unsigned");
        Click(dialog, Modbus::IdSave);
        Click(dialog, Modbus::IdDelete);
        EXPECT_EQ(list.GetItemCount(), 1);
        Click(dialog, Modbus::IdLoad);
        Click(dialog, IdOk);
    };
    const int index = AddModbus(edit, {InsertRun(2, 30001, "FLOAT")});
    EXPECT_THAT(ModbusDriver::SettingsOf(GetDevice(index)).readList,
                ElementsAre(ModbusChannelInfo{.address = 30001, .format = ModbusFormat::FLOAT},
                            ModbusChannelInfo{.address = 30003, .format = ModbusFormat::INT}));
}

TEST_F(DeviceManager, RemovalSparesDevicesInUseAndKeepsOutputsWithTheirDevice)
{
    const int first = AddModbus([](QWidget& dialog) { Click(dialog, IdOk); }, {});
    ModbusDriver::SettingsOf(GetDevice(first)).writeList = {{.address = 1}};
    Select(first);
    ASSERT_TRUE(Run(DeviceCmd::Copy));
    ASSERT_EQ(GetDevice(first + 1).name, "MODBUS - 2");
    EXPECT_EQ(GetDevice(first + 1).secAddress, 1);

    ScriptedPrompts user;
    user.answers = {REQ_CONFIRMED};
    Select(0);
    EXPECT_FALSE(Run(DeviceCmd::Remove));
    Select(first);
    ASSERT_TRUE(Run(DeviceCmd::Remove));
    ASSERT_EQ(DeviceCount(), first + 1);
    EXPECT_EQ(GetDevice(first).name, "MODBUS - 2");
    EXPECT_EQ(GetDevice(first).netOwner.load(), first);
    EXPECT_EQ(view->GetSelectedDevice(), NoDevice);
    QStringList outputs;
    for (const AnalogOutputInfo& output : AnalogOutputList()) {
        if (IsConfiguredDevice(output.deviceIndex) && output.deviceIndex >= first)
            outputs += output.name;
    }
    EXPECT_THAT(outputs, ElementsAre("MODBUS - 2: AO1"));
}

TEST_F(DeviceManager, EditsAreAuditedAndCancelRestoresTheInterface)
{
    const int index = AddModbus([](QWidget& dialog) { Click(dialog, IdOk); }, {});
    DialogDriver user;
    for (const int button : {IdCancel, IdOk}) {
        user.OnDialog([button](QWidget& dialog) {
                Type(dialog, Modbus::IdComment, "Boiler");
                Click(dialog, Modbus::IdInterface);
                Click(dialog, button);
            })
            .OnDialog([](QWidget& dialog) {
                Click(dialog, InterfaceDialog::IdRs485);
                Choose(dialog, InterfaceDialog::IdRs485Station, "7");
                Click(dialog, IdOk);
            });
        emit view->List().doubleClicked(view->List().model()->index(index, 0));
        EXPECT_EQ(GetInterfaceType(index), button == IdOk ? InterfaceType::RS422A : InterfaceType::ETHERNET);
    }
    EXPECT_TRUE(ModbusDriver::SettingsOf(GetDevice(index)).rtu);
    EXPECT_THAT(AuditLines(AuditAction::DeviceSettingChanged), Contains("MODBUS - 1: Device address: 7 (0)"));
    EXPECT_THAT(AuditLines(AuditAction::DeviceSettingChanged), Contains("MODBUS - 1: Comment: Boiler ()"));
}

} // namespace
