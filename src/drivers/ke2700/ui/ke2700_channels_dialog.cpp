#include "drivers/ke2700/ui/ke2700_channels_dialog.h"

#include "drivers/ke2700/ke2700_settings.h"

DialogKE2700Setup::DialogKE2700Setup(const CardFamily& family, const Card& edited, bool viewOnly, bool keepInputs)
    : CardChannelsDialog(family, edited, viewOnly)
{
    if (card.type == DigitalCard)
        Body()
            .Choice(IdDigitalPorts, "Digital I/O:", card.portUse, PortUseTexts())
            .SetEnabled(!readOnly && !keepInputs);
    if (card.type == InputOutputCard)
        AddButton(IdTotalizer, "Totalizer...",
                  [this, keepInputs] { DialogKE2700Totalizer(card.counter, readOnly, keepInputs).DoModal(); });
}

DialogKE2700Totalizer::DialogKE2700Totalizer(CardCounter& counter, bool readOnly, bool keepInputs)
    : XDialog("Totalizer setup")
{
    const auto enabled = Body().Check(IdEnabled, "Enable totalizer (channel 25)", counter.enabled);
    enabled.SetEnabled(!readOnly && !keepInputs);
    const auto isEditable = [enabled, readOnly] { return !readOnly && enabled->isChecked(); };
    Body().Check(IdReset, "Reset counter after each scan", counter.resets).EnabledIf(isEditable);
    Body()
        .Group("Trigger:")
        .Radios({}, counter.fallingEdge, {{IdRisingEdge, "Rising edge"}, {IdFallingEdge, "Falling edge"}})
        .EnabledIf(isEditable);
    Body()
        .Group("Counter mode:")
        .Radios({}, counter.width, {{Id32Bit, "32 Bit"}, {Id24Bit, "24 Bit"}, {Id16Bit, "16 Bit"}})
        .EnabledIf(isEditable);
}
