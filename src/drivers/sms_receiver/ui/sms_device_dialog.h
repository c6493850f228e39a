#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/sms_receiver/sms_settings.h"

class SMSListCtrl;

/// The settings of an SMS receiver and its channels. GUI thread.
class DialogSMSDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdHoldValues = 4312,
        IdTimeoutHours = 4183,
        IdList = 4049,
        IdInsert = 3995,
        IdDelete = 3279,
        IdLoad = 3355,
        IdSave = 3356,
    };

    explicit DialogSMSDevice(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void InsertChannels();
    void LoadSetup();
    void SaveSetup();

    SMSDeviceSettings m_settings;
    SMSListCtrl* m_list;
};

void RegisterSMSDialogs();
