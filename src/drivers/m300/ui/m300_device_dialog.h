#pragma once

#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/m300/m300_driver.h"

/// The settings of an M300. GUI thread.
class DialogM300 : public CardSettingsDialog<M300Driver> {
public:
    explicit DialogM300(int deviceIndex);

protected:
    const CardFamily& Family() const override { return M300Family(); }
    bool HasChannelSetup(int) const override { return !readOnly; }
    std::optional<Detected> Detect() override;
};

void RegisterM300Dialogs();
