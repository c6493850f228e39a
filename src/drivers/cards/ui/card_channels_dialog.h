#pragma once

#include "drivers/cards/ui/card_channel_list.h"
#include "drivers/kit/driver_call.h"
#include "drivers/kit/setup_data.h"
#include "toolkit/dialogs/x_dialog.h"

/// "Channel setup": how the channels of one card measure. It works on a copy. A driver derives from it to add buttons
/// and fields of its own. GUI thread.
class CardChannelsDialog : public XDialog {
public:
    static constexpr int IdList = 2959;

    CardChannelsDialog(const CardFamily& family, const Card& edited, bool readOnly);

    /// The result after OK.
    const Card& Result() const { return card; }

protected:
    void OnOK() override;

    Card card;
    const bool readOnly;

private:
    const CardFamily& m_family;
    CardChannelList* m_list;
};

/// The slot that the user picks among those with a channel setup; nothing when he cancels or there is none.
std::optional<int> SelectCardSlot(const CardFamily& family, std::span<const Card> cards);

/// The settings in the setup file that `DEV_CMD_SETUP_EDIT` names, if it can be read.
template <class Settings>
std::optional<Settings> ReadCardSetup(const DriverCall& call)
{
    const DeviceType type = call.block.deviceType == NoDeviceType ? call.device.type : call.block.deviceType;
    const std::optional<QByteArray> data =
        call.block.fileName.isEmpty() ? std::nullopt : ReadSetupData(call.block.fileName, type, SetupHeader::Required);
    if (!data)
        return std::nullopt;
    Settings settings(type);
    LocalLinesReader reader(*data);
    settings.Read(reader);
    return settings;
}

/// Shows the channels of a card from that file. False, since the file stays as it is.
template <class Settings>
bool ShowCardSetup(const DriverCall& call, const CardFamily& family)
{
    const std::optional<Settings> settings = ReadCardSetup<Settings>(call);
    const std::optional<int> slot = settings ? SelectCardSlot(family, settings->cards) : std::nullopt;
    if (slot)
        CardChannelsDialog(family, settings->cards[*slot], true).DoModal();
    return false;
}
