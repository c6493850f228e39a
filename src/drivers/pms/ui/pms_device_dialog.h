#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/pms/pms_settings.h"

/// The settings of a particle counter. GUI thread.
class DialogPMSDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdSampleRate = 3693,
        IdAutomaticStart = 2971,
    };

    explicit DialogPMSDevice(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    PMSDeviceInfo m_settings;
};

void RegisterPMSDialogs();
