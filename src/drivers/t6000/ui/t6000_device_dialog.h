#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/t6000/t6000_settings.h"

class XListCtrl;

/// The settings of a transmitter, with the channels that it has. GUI thread.
class DialogTesto6000Device : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdChannels = 4049,
        IdAutoDetect = 3590,
    };

    explicit DialogTesto6000Device(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void FillChannelList();
    void AutoDetect();

    T6000Settings m_settings;
    XListCtrl* m_channels = nullptr;
};

void RegisterT6000Dialogs();
