#pragma once

#include "drivers/cards/ui/card_channels_dialog.h"
#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/hp34970/hp34970_settings.h"

/// The settings of a device of the 34970A family. GUI thread.
class HP34970ADeviceDialog : public CardDeviceDialog {
public:
    enum : int {
        IdActive = 3208,
        IdSpecifier = 3209,
        IdComment = 3211,
    };

    explicit HP34970ADeviceDialog(int deviceIndex);

protected:
    const CardFamily& Family() const override { return m_settings.Family(); }
    std::span<Card> Cards() override { return m_settings.cards; }
    bool HasChannelSetup(int slot) const override { return slot < HPDeviceSettings::UsedSlots; }
    void EditChannels(Card& card) override;
    QByteArray EditedData() override;
    QByteArray StoredData() override;
    void LoadData(QByteArrayView data) override;
    void TakeOver() override;
    std::optional<Detected> Detect() override;

private:
    HPDeviceSettings m_settings;
};

/// The channels of a card, and the commands that the instrument gets beside their setup.
class DialogHPSetup : public CardChannelsDialog {
public:
    static constexpr int IdAdditionalCommands = 3888;

    DialogHPSetup(const CardFamily& family, const Card& edited, QStringList& additionalCommands);
};

void RegisterHP34970Dialogs();
