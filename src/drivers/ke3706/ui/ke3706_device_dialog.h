#pragma once

#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/ke3706/ke3706_settings.h"

/// The settings of a 3706. GUI thread.
class DialogKE3700 : public CardDeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
    };

    explicit DialogKE3700(int deviceIndex);

protected:
    const CardFamily& Family() const override { return KE3706Family(); }
    std::span<Card> Cards() override { return m_settings.cards; }
    void EditChannels(Card& card) override;
    QByteArray EditedData() override;
    QByteArray StoredData() override;
    void LoadData(QByteArrayView data) override;
    void TakeOver() override;
    std::optional<Detected> Detect() override;

private:
    KE3700SetupInfo m_settings;
};

void RegisterKE3706Dialogs();
