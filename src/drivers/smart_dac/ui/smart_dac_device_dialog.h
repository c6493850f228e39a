#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/smart_dac/smart_dac_settings.h"

class XListCtrl;

/// The settings of a recorder, and how it is equipped. GUI thread.
class DialogSmartDacDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdLogin = 3182,
        IdLoginId = 3244,
        IdPassword = 3369,
        IdFtpLogin = 3183,
        IdFtpPassword = 3370,
        IdBackupMode = 4181,
        IdAlarmAckMode = 4252,
        IdConfiguration = 4049,
        IdAutoDetect = 3590,
        IdReconstruct = 2751,
    };

    explicit DialogSmartDacDevice(int deviceIndex);

    /// After OK, what the audit trail is to say.
    QStringList changeNotes;

protected:
    bool CheckInterface() override;
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddCredentials(Form form);
    void FillModuleList();
    void AutoDetect();
    void Reconstruct();
    void LogModeChanges(const SmartDacDeviceInfo& before) const;

    const SmartDacCredentials m_oldCredentials;
    SmartDacDeviceInfo m_settings;
    XListCtrl* m_configuration = nullptr;
};

void RegisterSmartDacDialogs();
