#include "drivers/pms/ui/pms_device_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/pms/pms_driver.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/table/device_types.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

namespace {

TEST(PMSDialog, KeepsTheNumberOfParticleChannels)
{
    TestEngine engine;
    DialogDriver user;
    RegisterAllDriverDialogs();
    const int index = engine.devices.Add(DeviceType::PMS, 11);
    PMSDriver::SettingsOf(GetDevice(index)).particleChannels = 4;
    user.OnDialog([](QWidget& dialog) {
        Type(dialog, DialogPMSDevice::IdSampleRate, "10");
        Click(dialog, DialogPMSDevice::IdAutomaticStart);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    const PMSDeviceInfo& settings = PMSDriver::SettingsOf(GetDevice(index));
    EXPECT_EQ(settings.particleChannels, 4);
    EXPECT_EQ(GetDevice(index).channels, 11);
    EXPECT_EQ(settings.sampleRate, 10);
    EXPECT_TRUE(settings.automaticStart);
}

} // namespace
