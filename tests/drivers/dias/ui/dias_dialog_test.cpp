#include "drivers/dias/dias_driver.h"
#include "drivers/dias/ui/dias_dialog.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "support/camera_library.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

#include <gmock/gmock.h>

using testing::IsEmpty;
using testing::SizeIs;

using Dialog = DialogDiasDevice;

TEST(DiasDialog, TheZonesFollowTheNumberOfFrames)
{
    TestEngine engine;
    RegisterAllDriverDialogs();
    const CameraLibrary cameras("diascam.so", "dias");
    const int index = engine.devices.Add(DeviceType::PYROLINE);
    DiasSettings& settings = DiasDriver::SettingsOf(GetDevice(index));
    settings.width = CameraStandIn::Width;
    settings.height = 1;
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    DialogDriver user;
    const auto setFrames = [&](const char* frames) {
        user.OnDialog([frames](QWidget& dialog) {
            Type(dialog, Dialog::IdFrames, frames);
            Choose(dialog, Dialog::IdRange, "4");
            Choose(dialog, Dialog::IdSequenceTrigger, "Only start of sequence");
            Click(dialog, IdOk);
        });
        EXPECT_TRUE(EditDeviceSettings(index));
    };
    setFrames("20");
    ASSERT_THAT(settings.image.zones, SizeIs(1));
    EXPECT_EQ(settings.image.zones[0].y2, 19);
    EXPECT_EQ(settings.image.rangeIndex, 4);
    EXPECT_EQ(settings.sequenceTrigger, 6);
    EXPECT_EQ(GetDevice(index).channels, 5);
    settings.image.zones[0].computation = ZoneComputation::Ignore;
    settings.image.zoneSaveState = ZoneSaveState::Saved;
    SendDeviceCommand(DEV_CMD_IR_UPDATE_CONFIG, index);
    EXPECT_FALSE(GetDevice(index).active);
    setFrames("0");
    EXPECT_THAT(settings.image.zones, IsEmpty());
    EXPECT_EQ(GetDevice(index).channels, 4 + CameraStandIn::Width);
}
