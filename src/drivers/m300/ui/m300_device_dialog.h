#pragma once

#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/m300/m300_settings.h"

/// The settings of an M300. GUI thread.
class DialogM300 : public CardDeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
    };

    explicit DialogM300(int deviceIndex);

protected:
    const CardFamily& Family() const override { return M300Family(); }
    std::span<Card> Cards() override { return m_settings.cards; }
    bool HasChannelSetup(int) const override { return !readOnly; }
    QByteArray EditedData() override;
    QByteArray StoredData() override;
    void LoadData(QByteArrayView data) override;
    void TakeOver() override;
    std::optional<Detected> Detect() override;

private:
    M300SetupInfo m_settings;
};

void RegisterM300Dialogs();
