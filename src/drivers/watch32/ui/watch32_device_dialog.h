#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/watch32/watch32_settings.h"

class XListCtrl;

/// The settings of a station, with its channels. GUI thread.
class DialogWatch32Device : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdLogin = 3182,
        IdPassword = 3369,
        IdChannels = 4049,
        IdAutoDetect = 3590,
        DecimalsColumn = 4,
    };

    explicit DialogWatch32Device(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void FillChannelList();
    void TakeDecimals();
    void AutoDetect();

    const Watch32Settings m_oldSettings;
    Watch32Settings m_settings;
    XListCtrl* m_channels = nullptr;
};

void RegisterWatch32Dialogs();
