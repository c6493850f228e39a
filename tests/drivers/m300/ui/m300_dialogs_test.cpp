#include "drivers/m300/ui/m300_device_dialog.h"

#include "common/files/folders.h"
#include "drivers/cards/ui/card_channels_dialog.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/m300/m300_driver.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "support/m300_instrument.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/dialog_picture.h"
#include "support/ui/list_driver.h"

#include <gmock/gmock.h>

namespace {

TEST(M300Dialogs, DetectTheModulesAndSetUpTheirChannels)
{
    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    M300Instrument instrument;
    const int index = engine.devices.Add(DeviceType::M300);
    RegisterAllDriverDialogs();
    SetTempDirectory(TestFolder());
    SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index);
    GetDevice(index).netAddress = TcpPeer::Address;

    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, CardDeviceDialog::IdOfChannelButton(0)).isEnabled()) << "the multimeter";
            Click(dialog, CardDeviceDialog::IdAutoDetect);
            EXPECT_EQ(TextOf(dialog, CardDeviceDialog::IdOfSlot(1)), "3120");
            Click(dialog, CardDeviceDialog::IdOfChannelButton(1));
            Grab(dialog, "m300");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            const auto& list = Control<CardChannelList>(dialog, CardChannelsDialog::IdList);
            EXPECT_EQ(list.GetItemCount(), 20);
            Grab(dialog, "m300_channels");
            Click(dialog, IdOk);
        });
    ASSERT_TRUE(EditDeviceSettings(index)) << prompts.shown.join('\n').toStdString();
    EXPECT_EQ(GetDevice(index).channels, 20);
    EXPECT_TRUE(prompts.shown.last().contains("Receive and use M300 settings?"));
    EXPECT_THAT(instrument.TakeState().refused, testing::IsEmpty());

    user.OnDialog([](QWidget& dialog) {
        Click(dialog, CardDeviceDialog::IdAutoDetect);
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(prompts.shown.last(), "Configurations (ZELK/M300) are equal.");
}

} // namespace
