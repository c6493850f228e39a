#pragma once

#include "drivers/dx/dx_settings.h"
#include "drivers/kit/ui/device_dialog.h"

class XListCtrl;

/// The settings of a DX, MV, FX or CX recorder. GUI thread.
class DXDeviceDialog : public DeviceDialog {
public:
    enum : int {
        IdActive = 3370,
        IdSpecifier = 3371,
        IdComment = 3373,
        IdLogin = 3182,
        IdUserId = 3184,
        IdPassword = 3369,
        IdMath = 2695,
        IdChannels = 3372,
        IdExternalChannels = 4371,
        IdExternalLoops = 3598,
        IdInternalLoops = 3962,
        IdDetect = 3590,
        IdCommInputs = 4049,
        IdAcknowledge = 4252,
        IdStopForClock = 2974,
        IdInfo = 3698,
    };

    explicit DXDeviceDialog(int deviceIndex);

    /// What OK has changed, for the audit trail.
    const QStringList& Changes() const { return m_changes; }

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddLogin(Form form);
    void AddEquipment(Form form);
    void AddCommInputs(Form form);
    void FillCommInputs();
    void TakeCommInputs();
    void StoreLogin(DXSettingsInfo& settings) const;
    void ApplyEquipment();
    void NoteChanges();
    void Detect();
    void TakeConfiguration(const DXConfiguration& found);
    void ShowInfo();

    const DeviceId m_oldIdentity;
    const DXSettingsInfo m_oldSettings;
    DXSettingsInfo m_settings;
    bool m_math;
    bool m_externalChannels;
    bool m_externalLoops;
    bool m_tested = false;
    XListCtrl* m_commInputs = nullptr;
    QStringList m_changes;
};

void RegisterDXDialogs();
