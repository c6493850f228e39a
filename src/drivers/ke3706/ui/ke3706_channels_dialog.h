#pragma once

#include "drivers/cards/ui/card_channels_dialog.h"
#include "drivers/ke3706/ke3706_settings.h"

using KE3700UserRtds = std::array<KE3700UserRtdInfo, KE3700SetupInfo::UserRtdCount>;

/// The channels of a card, with access to the resistance thermometers that the user defines. GUI thread.
class DialogKE3700Setup : public CardChannelsDialog {
public:
    static constexpr int IdUserRtds = 3888;

    DialogKE3700Setup(const Card& edited, KE3700UserRtds& userRtds);
};

/// Their coefficients. Changes them on OK.
class DialogKE3700UserSettings : public XDialog {
public:
    static constexpr int IdList = 4049;

    explicit DialogKE3700UserSettings(KE3700UserRtds& userRtds);

protected:
    void OnOK() override;

private:
    KE3700UserRtds& m_userRtds;
    XListCtrl* m_list;
};
