#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/pyro_spot/pyro_spot_settings.h"

/// The settings of a pyrometer. GUI thread.
class DialogPyroSpotDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdStandard = 4372,
        IdTwoColour = 3572,
        IdEmissivity = 4268,
        IdResponseTime = 3496,
        IdSootFactor = 4269,
        IdInfo = 3698,
    };

    explicit DialogPyroSpotDevice(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void ShowInfo() const;

    PyroSpotSettings m_settings;
};

void RegisterPyroSpotDialogs();
