#include "drivers/hp34970/ui/hp34970_device_dialog.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "drivers/cards/card_setup.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/table/device_types.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"

namespace {

constexpr int LongestCommand = 200;

/// By what the instrument says of itself; any other text passes for the device's own type.
DeviceType TypeOf(const QByteArray& identification, DeviceType ownType)
{
    if (identification.contains("Keysight Technologies,DAQ970A,"))
        return DeviceType::DAQ970A;
    if (identification.contains("HEWLETT-PACKARD,34970A"))
        return DeviceType::Model34970A;
    return identification.contains("HEWLETT-PACKARD,34980A") ? DeviceType::Model34980A : ownType;
}

int CardTypeOf(const CardFamily& family, const QByteArray& reply)
{
    for (int type = 1; type < std::ssize(family.models); ++type) {
        if (reply.contains(family.models[type].name))
            return type;
    }
    return 0;
}

} // namespace

HP34970ADeviceDialog::HP34970ADeviceDialog(int deviceIndex) : CardSettingsDialog(deviceIndex)
{
    Form columns = Body().Row();
    AddCommonFields(columns.Group("Common settings:"), IdActive, IdSpecifier, IdComment, {});
    AddSlots(columns.Group("Available modules:"));
    AddTestButton();
    AddDetectButton();
}

void HP34970ADeviceDialog::EditChannels(Card& card)
{
    QStringList commands = settings.additionalCommands;
    DialogHPSetup dialog(Family(), card, commands);
    if (dialog.DoModal() != IdOk)
        return;
    card = dialog.Result();
    settings.additionalCommands = commands;
}

std::optional<CardDeviceDialog::Detected> HP34970ADeviceDialog::Detect()
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    CardSetup setup(index);
    const std::optional<QByteArray> identification = setup.Ask("*IDN?");
    if (!identification) {
        WriteTrace("Autodetect: Invalid answer", device.name);
        return std::nullopt;
    }
    if (TypeOf(*identification, device.type) != device.type) {
        ServiceMessageText(Format("The connected device is not a %s", device.name));
        return std::nullopt;
    }
    WriteTrace(FromCodePage(*identification), "Slot info " + device.name);
    Detected found{.type = device.type};
    for (int slot = 1; slot <= HPDeviceSettings::UsedSlots; ++slot) {
        const std::optional<QByteArray> reply = setup.Ask(FormatBytes("SYST:CTYP? %d00", slot));
        found.cards.push_back(reply ? std::optional(CardTypeOf(Family(), *reply)) : std::nullopt);
    }
    return found;
}

DialogHPSetup::DialogHPSetup(const CardFamily& family, const Card& edited, QStringList& additionalCommands)
    : CardChannelsDialog(family, edited, false)
{
    AddButton(IdAdditionalCommands, "Additional commands...", [&additionalCommands] {
        SettingTable table{.caption = "Send commands",
                           .first = {.values = additionalCommands, .heading = "Command"},
                           .maxImportLength = LongestCommand};
        if (RunSettingTable(table))
            additionalCommands = table.first.values;
    });
}

void RegisterHP34970Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, HP34970Driver::Types(),
                         [](const DriverCall& call) { return HP34970ADeviceDialog(call.index).DoModal() == IdOk; });
}
