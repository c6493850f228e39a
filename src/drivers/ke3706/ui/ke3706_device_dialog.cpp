#include "drivers/ke3706/ui/ke3706_device_dialog.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "drivers/cards/card_setup.h"
#include "drivers/ke3706/ke3706_setup.h"
#include "drivers/ke3706/ui/ke3706_channels_dialog.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/table/device_types.h"

DialogKE3700::DialogKE3700(int deviceIndex) : CardSettingsDialog(deviceIndex)
{
    AddAllFields(settings.temperatureUnit, {});
}

void DialogKE3700::EditChannels(Card& card)
{
    DialogKE3700Setup dialog(card, settings.userRtds);
    if (dialog.DoModal() == IdOk)
        card = dialog.Result();
}

std::optional<CardDeviceDialog::Detected> DialogKE3700::Detect()
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index, 5);
    if (!opened)
        return std::nullopt;
    CardSetup setup(index);
    setup.Send("localnode.prompts=0");
    const QByteArray identification = setup.Ask("*IDN?").value_or(QByteArray()).toUpper();
    if (!identification.contains("KEITHLEY") || !identification.contains("MODEL 3706")) {
        WriteTrace("Autodetect: Invalid answer", device.name);
        return std::nullopt;
    }
    return Detected{device.type, ReadKE3700SlotModels(index)};
}

void RegisterKE3706Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::KE3706},
                         [](const DriverCall& call) { return DialogKE3700(call.index).DoModal() == IdOk; });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, {DeviceType::KE3706},
                         [](const DriverCall& call) { return ShowCardSetup<KE3700SetupInfo>(call, KE3706Family()); });
}
