#include "drivers/cards/ui/card_device_dialog.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "drivers/cards/card_changes.h"
#include "drivers/cards/texts.h"
#include "drivers/cards/ui/card_channels_dialog.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/setup_data.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"

namespace {

constexpr std::array SlotIds = {2742, 2740, 2738, 2736, 2725, 2726, 2755, 2756};
constexpr int FirstChannelButtonId = 4167;

std::vector<ChoiceItem> ItemsOf(const CardFamily& family)
{
    std::vector<int> order = family.listOrder;
    if (order.empty()) {
        order.resize(family.models.size());
        std::iota(order.begin(), order.end(), 0);
    }
    std::vector<ChoiceItem> items;
    for (const int type : order)
        items.emplace_back(family.models[type].name, type);
    return items;
}

} // namespace

int CardDeviceDialog::IdOfSlot(int slot)
{
    return SlotIds.at(slot);
}

int CardDeviceDialog::IdOfChannelButton(int slot)
{
    return FirstChannelButtonId + slot;
}

CardDeviceDialog::CardDeviceDialog(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex), m_oldType(device.type)
{
    SetHelpContext(text::TopicCardInstruments.id);
}

void CardDeviceDialog::AddSlots(Form form)
{
    for (int slot = 0; slot < std::ssize(Cards()); ++slot) {
        const Bound<int> type{[this, slot] { return Cards()[slot].type; },
                              [this, slot](int chosen) { ChangeCard(slot, chosen); }};
        const auto isShown = [this, slot] { return slot < SlotCount(); };
        const auto list = form.ChoiceOfValues(IdOfSlot(slot), Format("Slot %d:", slot + 1), type, ItemsOf(Family()));
        list.VisibleIf(isShown);
        // Not the field, which has the button beside it: channels can be changed while they are measured.
        list->setEnabled(!readOnly);
        list.OnChange([this, slot, list] {
            ChangeCard(slot, list->currentData().toInt());
            UpdateRules();
        });
        form.Beside(list)
            .Button(IdOfChannelButton(slot), "Channel configuration", [this, slot] { OpenChannels(Cards()[slot]); })
            .EnabledIf([this, slot] {
                const CardModel& model = Family().ModelOf(Cards()[slot]);
                return model.isScanned && model.channels > 0 && HasChannelSetup(slot);
            });
    }
}

void CardDeviceDialog::AddTemperatureUnit(Form form, int& unit)
{
    form.Choice(IdTemperatureUnit, "Temperature unit:", unit, {"°C", "°F", "K"}).SetEnabled(!readOnly);
}

void CardDeviceDialog::AddSetupButtons(Form form)
{
    form.Button(IdLoadSetup, "Load setup from file...", [this] { LoadSetup(); }).SetEnabled(!readOnly);
    form.Button(IdSaveSetup, "Save setup to file...", [this] { SaveSetup(); });
}

void CardDeviceDialog::AddDetectButton()
{
    AddButton(IdAutoDetect, "Auto detect", [this] { AutoDetect(); }).SetEnabled(!readOnly);
}

void CardDeviceDialog::AddHelpButton()
{
    AddButton(IdHelp, "Help", [this] { OnHelp(); })->SetBitmap(Icon::Help);
}

void CardDeviceDialog::AddAllFields(int& temperatureUnit, const InterfaceOptions& interfaces)
{
    Form columns = Body().Row();
    Form left = columns.Column();
    AddCommonFields(left.Group("Common settings:"), IdActive, IdSpecifier, IdComment, interfaces);
    Form options = left.Group("Options:");
    AddTemperatureUnit(options, temperatureUnit);
    AddSetupButtons(options);
    AddSlots(columns.Group("Available modules:"));
    AddTestButton();
    AddDetectButton();
    AddHelpButton();
}

void CardDeviceDialog::ChangeCard(int slot, int type)
{
    if (Cards()[slot].type != type)
        Cards()[slot] = Family().MakeCard(slot, type);
}

void CardDeviceDialog::OpenChannels(Card& card)
{
    // A service keeps the settings with which it measures, and would undo the change when it saves its devices.
    if (device.inUseSecondary)
        CardChannelsDialog(Family(), card, true).DoModal();
    else
        EditChannels(card);
}

void CardDeviceDialog::EditChannels(Card& card)
{
    CardChannelsDialog dialog(Family(), card, false);
    if (dialog.DoModal() == IdOk)
        card = dialog.Result();
}

void CardDeviceDialog::AutoDetect()
{
    if (!SaveFields() || !CheckDeviceCommunication(index, TestReport::OnFailure))
        return;
    const std::optional<Detected> found = Detect();
    if (!found)
        return;
    const auto differs = [&](int slot) {
        const std::optional<int> type = slot < std::ssize(found->cards) ? found->cards[slot] : std::nullopt;
        return type && *type != Cards()[slot].type;
    };
    bool different = found->type != device.type;
    for (int slot = 0; slot < std::ssize(Cards()); ++slot)
        different = different || differs(slot);
    if (!AskReceiveConfiguration(GetDeviceTypeName(found->type), different))
        return;
    device.type = found->type;
    setWindowTitle(GetDeviceTypeName(device.type));
    for (int slot = 0; slot < std::ssize(Cards()); ++slot) {
        if (differs(slot))
            ChangeCard(slot, *found->cards[slot]);
    }
    LoadFields();
}

void CardDeviceDialog::LoadSetup()
{
    if (!SaveFields())
        return;
    const QString path = ChooseSetupToLoad(device.type);
    const std::optional<QByteArray> data =
        path.isEmpty() ? std::nullopt : ReadSetupData(path, device.type, SetupHeader::Required);
    if (!data)
        return;
    LoadData(*data);
    LoadFields();
}

void CardDeviceDialog::SaveSetup()
{
    if (SaveFields())
        SaveSetupDataAs(index, EditedData());
}

bool CardDeviceDialog::CheckInterface()
{
    if (device.openState != OpenState::Closed && EditedData() != StoredData()) {
        if (Family().CountScannedChannels(Cards()) == 0) {
            ServiceMessageText(Format(text::NoChannelsAvailable, device.name));
            return false;
        }
        if (AskQuestion(Format(text::SetupOfDeviceInUse, device.name)) != REQ_CONFIRMED)
            return false;
    }
    return DeviceDialog::CheckInterface();
}

void CardDeviceDialog::StoreSettings()
{
    // The settings also know the type, which their lines leave out.
    if (device.type == m_oldType && EditedData() == StoredData())
        return;
    ChangeCardSettings(index, [this] {
        TakeOver();
        // Before the next poll, which would take the new inputs for the old ones.
        if (IsConfiguredDevice(index))
            QueryDeviceInfo(index);
    });
    if (IsConfiguredDevice(index) && TheAuditTrail().IsActive())
        ArchiveSetupData(index, StoredData());
}

void CardDeviceDialog::OnCancel()
{
    device.type = m_oldType;
    DeviceDialog::OnCancel();
}
