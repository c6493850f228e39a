#pragma once

#include "drivers/cards/ui/card_channels_dialog.h"

/// The channels of a card, with its totalizer and its digital lines. GUI thread.
class DialogKE2700Setup : public CardChannelsDialog {
public:
    enum : int {
        IdTotalizer = 4231,
        IdDigitalPorts = 2786,
    };

    /// `keepInputs`: the card keeps as many inputs as it has.
    DialogKE2700Setup(const CardFamily& family, const Card& edited, bool viewOnly, bool keepInputs = false);
};

/// Edits the totalizer on OK.
class DialogKE2700Totalizer : public XDialog {
public:
    enum : int {
        IdEnabled = 3594,
        IdReset = 3975,
        IdRisingEdge = 4229,
        IdFallingEdge = 4230,
        Id32Bit = 4232,
        Id24Bit = 4234,
        Id16Bit = 4233,
    };

    DialogKE2700Totalizer(CardCounter& counter, bool readOnly, bool keepInputs);
};
