#include "drivers/umb/ui/umb_device_dialog.h"

#include "drivers/kit/management/device_editing.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"

#include <QElapsedTimer>

TEST(UMBDeviceDialog, TheSearchForASensorThatIsNotThereCanBeCancelled)
{
    constexpr int ComNumber = 9;
    RegisterAllDriverDialogs();
    TestEngine engine;
    const SkippingClock clock;
    const PtyPeer line(ComNumber);
    const int index = WireToCom(engine.devices.Add(DeviceType::UMB, 0), ComNumber, InterfaceType::RS422A);
    DialogDriver windows;
    struct Windows : ScriptedPrompts {
        void PaintWindows(bool) override
        {
            if (sincePaint.isValid())
                longestPause = std::max(longestPause, sincePaint.elapsed());
            sincePaint.start();
        }
        QElapsedTimer sincePaint;
        qint64 longestPause = 0;
    } prompts;
    prompts.cancelAtPercent = 0;
    windows.OnDialog([](QWidget& dialog) {
        Choose(dialog, DialogUMBDevice::IdClass, "Auto detect");
        Click(dialog, DialogUMBDevice::IdAutoDetect);
        EXPECT_EQ(TextOf(dialog, DialogUMBDevice::IdClass), "Auto detect");
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(prompts.progressCaptions.size(), 1);
    EXPECT_EQ(prompts.shown, QStringList());
    EXPECT_LT(prompts.longestPause, 500);
}
