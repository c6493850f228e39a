#pragma once

#include "drivers/ct/ct_driver.h"
#include "drivers/kit/ui/driver_settings_dialog.h"

/// The settings of an infrared thermometer. GUI thread.
class DialogCTDevice : public DriverSettingsDialog<CTDriver> {
public:
    enum : int {
        IdTarget = 3697,
        IdHead = 3374,
        IdBox = 3375,
        IdInfo = 3698,
    };

    explicit DialogCTDevice(int deviceIndex);

private:
    void ShowInfo() const;
};

void RegisterCTDialog();
