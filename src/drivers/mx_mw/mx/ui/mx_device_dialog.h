#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/mx_mw/mx/mx_settings.h"
#include "drivers/mx_mw/ui/mx_module_panel.h"

/// The settings of an MX100, and how it is equipped. GUI thread.
class DialogMXConfig : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdProgramAddress = 3013,
        IdCard = 4180,
        IdReconstruct = 2751,
        IdAutoDetect = 2749,
        IdInformation = 3698,
    };

    explicit DialogMXConfig(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void ProgramAddress();
    void AutoDetect();
    void Reconstruct();
    void ShowInformation();

    MXDeviceConfig m_settings;
    std::optional<MXModulePanel> m_modules;
};

void RegisterMXDialogs();
