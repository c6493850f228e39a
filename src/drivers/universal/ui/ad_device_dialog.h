#pragma once

#include "drivers/kit/ui/standard_dialogs.h"
#include "drivers/universal/ad_settings.h"

/// The standard dialog with the way to the control editor, whose result reaches the device on OK.
class ADDeviceDialog : public StandardDeviceDialog {
public:
    explicit ADDeviceDialog(int deviceIndex);

protected:
    void StoreSettings() override;
    MovedRows FindMovedRows() const override;

private:
    void ConfigureChannels();

    std::optional<ADDeviceSettings> m_edited;
};
