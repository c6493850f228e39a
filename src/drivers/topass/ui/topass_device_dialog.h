#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/topass/topass_settings.h"

class XTreeCtrl;

/// The settings of a unit, whose channels are taken over from the unit itself. GUI thread.
class DialogToPassDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdTree = 3015,
        IdAutoDetect = 3590,
    };

    explicit DialogToPassDevice(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void FillTree();
    void AutoDetect();

    ToPassDeviceList m_settings;
    XTreeCtrl* m_tree = nullptr;
};
