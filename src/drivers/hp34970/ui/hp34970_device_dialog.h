#pragma once

#include "drivers/cards/ui/card_channels_dialog.h"
#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/hp34970/hp34970_driver.h"

/// The settings of a device of the 34970A family. GUI thread.
class HP34970ADeviceDialog : public CardSettingsDialog<HP34970Driver> {
public:
    enum : int {
        IdActive = 3208,
        IdSpecifier = 3209,
        IdComment = 3211,
    };

    explicit HP34970ADeviceDialog(int deviceIndex);

protected:
    const CardFamily& Family() const override { return settings.Family(); }
    bool HasChannelSetup(int slot) const override { return slot < HPDeviceSettings::UsedSlots; }
    void EditChannels(Card& card) override;
    std::optional<Detected> Detect() override;
};

/// The channels of a card, and the commands that the instrument gets beside their setup.
class DialogHPSetup : public CardChannelsDialog {
public:
    static constexpr int IdAdditionalCommands = 3888;

    DialogHPSetup(const CardFamily& family, const Card& edited, QStringList& additionalCommands);
};

void RegisterHP34970Dialogs();
