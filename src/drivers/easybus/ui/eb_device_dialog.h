#pragma once

#include "drivers/easybus/easybus_settings.h"
#include "drivers/kit/ui/device_dialog.h"

class XListCtrl;

/// The settings of a module, and what it tells of itself. GUI thread.
class DialogEBDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdInformation = 2959,
        IdAutoDetect = 3590,
        IdChangeInterval = 3693,
    };

    explicit DialogEBDevice(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void FillInformation();
    void AutoDetect();
    void ChangeInterval();

    EBDeviceSettings m_settings;
    XListCtrl* m_information = nullptr;
};

void RegisterEasybusDialogs();
