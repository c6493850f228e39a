#pragma once

#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/ke2700/ke2700_settings.h"

/// The settings of a device of the 2700 family. GUI thread.
class DialogKE2700 : public CardDeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdAutomaticDelay = 4196,
        IdManualDelay = 4197,
        IdDelay = 4143,
        IdDisplayOff = 3810,
        IdStandalone = 4208,
        IdFilterFunction = 4369,
        IdWindow = 4211,
        IdEmulation = 2757,
    };

    explicit DialogKE2700(int deviceIndex);

protected:
    const CardFamily& Family() const override { return KE2700Family(device.type); }
    std::span<Card> Cards() override { return m_settings.cards; }
    int SlotCount() const override;
    void EditChannels(Card& card) override;
    QByteArray EditedData() override;
    QByteArray StoredData() override;
    void LoadData(QByteArrayView data) override;
    void TakeOver() override;
    std::optional<Detected> Detect() override;

private:
    void AddOptions(Form form);
    void AddDelay(Form form);
    void AddFilter(Form form);
    void RunStandalone();
    KE2700SetupInfo Edited() const;

    KE2700SetupInfo m_settings;
    bool m_hasDelay;
    float m_delay;
    int m_filterFunction = 0;
};

void RegisterKE2700Dialogs();
