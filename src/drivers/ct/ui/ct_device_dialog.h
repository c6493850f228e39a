#pragma once

#include "drivers/ct/ct_settings.h"
#include "drivers/kit/ui/device_dialog.h"

/// The settings of an infrared thermometer. GUI thread.
class DialogCTDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdTarget = 3697,
        IdHead = 3374,
        IdBox = 3375,
        IdInfo = 3698,
    };

    explicit DialogCTDevice(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void ShowInfo() const;

    CTDeviceSettings m_settings;
};

void RegisterCTDialog();
