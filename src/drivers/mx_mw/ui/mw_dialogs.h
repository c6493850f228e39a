#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/mx_mw/mw/mw_settings.h"
#include "drivers/mx_mw/ui/mx_module_panel.h"

/// The settings of an MW100, and how it is equipped. GUI thread.
class DialogMWDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdLogin = 3182,
        IdPassword = 3369,
        IdMath = 2695,
        IdKeepRunning = 2974,
        IdNoKeyLock = 4378,
        IdMemoryCard = 4180,
        IdAutoDetect = 2749,
        IdReconstruct = 2751,
        IdInfo = 3698,
    };

    explicit DialogMWDevice(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddCommonFields(Form form);
    /// The unit as it is now, by the login that is typed here.
    std::optional<MWDeviceConfig> ReadUnit();
    void AutoDetect();
    void Reconstruct();
    void ShowInfo();
    void EditCardSettings();

    const QString m_oldUser;
    const QString m_oldPassword;
    MWDeviceConfig m_settings;
    int m_mathChannels; ///< How many there are when math is on.
    std::optional<MXModulePanel> m_modules;
};

/// The unit's memory card, and how it is used.
class DialogMWCard : public XDialog {
public:
    enum : int {
        IdBackup = 4271,
        IdFileLength = 3666,
        IdStatus = 3220,
        IdTotal = 3808,
        IdFree = 3873,
        IdFormat = 3532,
    };

    /// Changes the settings on OK.
    DialogMWCard(int deviceIndex, bool editable, MWDeviceConfig& settings);

private:
    void ShowStatus();
    void FormatCard();

    const int m_index;
    const bool m_editable;
};

void RegisterMWDialogs();
