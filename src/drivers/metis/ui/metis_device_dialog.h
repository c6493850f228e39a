#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/metis/metis_settings.h"

/// The settings of a pyrometer. GUI thread.
class DialogMetisDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdOneColour = 4341,
        IdTwoColours = 4342,
        IdTarget = 3697,
        IdDevice = 3374,
        IdK1 = 4344,
        IdK2 = 4345,
        IdDensity = 4343,
        IdEmissivity = 4268,
        IdExpositionTime = 3496,
        IdInfo = 3698,
    };

    explicit DialogMetisDevice(int deviceIndex);

protected:
    void StoreSettings() override;

private:
    void AddValues(Form form, const Field<RadioGroup>& series);
    void ShowInfo() const;

    MetisSettings m_settings;
};

void RegisterMetisDialog();
