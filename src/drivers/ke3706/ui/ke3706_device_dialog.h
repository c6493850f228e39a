#pragma once

#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/ke3706/ke3706_driver.h"

/// The settings of a 3706. GUI thread.
class DialogKE3700 : public CardSettingsDialog<KE3700Driver> {
public:
    explicit DialogKE3700(int deviceIndex);

protected:
    const CardFamily& Family() const override { return KE3706Family(); }
    void EditChannels(Card& card) override;
    std::optional<Detected> Detect() override;
};

void RegisterKE3706Dialogs();
