#include "drivers/dv2d/ui/dv2d_dialog.h"

#include "drivers/dv2d/dv2d_driver.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"

#include <QListWidget>

#include <gmock/gmock.h>

using testing::SizeIs;
using Dialog = DialogDV2DDevice;

TEST(DV2DDialog, EditsTheInputsOfEachMode)
{
    TestEngine engine;
    RegisterAllDriverDialogs();
    const int meter = engine.devices.AddSimulated(3);
    engine.devices.AddSimulated(2);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, meter);
    const int index = engine.devices.Add(DeviceType::DV2D);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
    const DV2DSettings& settings = DV2DDriver::SettingsOf(GetDevice(index));
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        auto& list = Control<DV2DListCtrl>(dialog, Dialog::IdInputs);
        Choose(dialog, Dialog::IdInputCount, "4");
        ASSERT_EQ(list.GetItemCount(), 4);
        EXPECT_EQ(list.GetCellText(3, DV2DListCtrl::DeviceColumn), "TESTDRV - 1");
        list.SelectCellComboEntry(2, DV2DListCtrl::ChannelColumn, 1);
        Type(dialog, Dialog::IdColumns, "500");
        Type(dialog, Dialog::IdRows, "2");
        Type(dialog, Dialog::IdIsolineDistance, "0");
        Type(dialog, Dialog::IdWidth, "200");
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(EditDeviceSettings(index));
    ASSERT_THAT(settings.inputs, SizeIs(4));
    EXPECT_EQ(settings.inputs[2].channelName, GetDevice(meter).channelNames[1]);
    EXPECT_EQ(settings.matrixM, 100);
    EXPECT_EQ(settings.matrixN, 2);
    EXPECT_EQ(settings.isolineDistance, 0.001f);
    EXPECT_EQ(settings.image.width, 200);

    GetDevice(index).inUse = true;
    user.OnDialog([](QWidget& dialog) {
        EXPECT_FALSE(Control(dialog, Dialog::IdColumns).isEnabled());
        Choose(dialog, Dialog::IdAverage, "7");
        Control<DV2DListCtrl>(dialog, Dialog::IdInputs).SelectCellComboEntry(1, DV2DListCtrl::ChannelColumn, 2);
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(settings.averageValue, 7);
    EXPECT_EQ(settings.inputs[1].channelName, GetDevice(meter).channelNames[2]);
    GetDevice(index).inUse = false;

    // None of the inputs is a camera.
    user.OnDialog([](QWidget& dialog) {
            Choose(dialog, Dialog::IdMode, "MIV: Combining multiple images to one view");
            EXPECT_EQ(Control<DV2DListCtrl>(dialog, Dialog::IdInputs).GetColumnCount(), 2);
            EXPECT_FALSE(Control(dialog, Dialog::IdColumns).isVisible());
            Click(dialog, Dialog::IdZones);
        })
        .OnMessage("DV2D configuration error");
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(settings.mode, DV2DMode::MIV);
}

TEST(DV2DDialog, KeepsAnInputWhoseDeviceOrChannelIsMissing)
{
    TestEngine engine;
    RegisterAllDriverDialogs();
    const int meter = engine.devices.AddSimulated(3);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, meter);
    const int index = engine.devices.Add(DeviceType::DV2D);
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
    DV2DSettings& settings = DV2DDriver::SettingsOf(GetDevice(index));
    const DeviceId present = GetDevice(meter).Id();
    const std::vector<DV2DInputDeviceInfo> inputs{{{present.type, 7}, "2"}, {present, "gone"}, {present, "3"}};
    settings.inputs = inputs;
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); }).OnMessage("Device not found in device manager");
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(settings.inputs, inputs);

    user.OnDialog([](QWidget& dialog) {
        auto& list = Control<DV2DListCtrl>(dialog, Dialog::IdInputs);
        for (const int row : {0, 1}) {
            ClickCellAt(list, row, DV2DListCtrl::DeviceColumn);
            auto* choices = QApplication::activePopupWidget()->findChild<QListWidget*>();
            QTest::mouseClick(choices->viewport(), Qt::LeftButton, {}, {10, 5});
        }
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(settings.inputs[0], (DV2DInputDeviceInfo{present, "2"}));
    EXPECT_EQ(settings.inputs[1], (DV2DInputDeviceInfo{present, GetDevice(meter).channelNames[0]}));
}
