#include "drivers/m300/ui/m300_device_dialog.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "drivers/cards/ui/card_channels_dialog.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/m300/m300_setup.h"
#include "engine/devices/table/device_types.h"

DialogM300::DialogM300(int deviceIndex) : CardSettingsDialog(deviceIndex)
{
    AddAllFields(settings.temperatureUnit, {.kinds = InterfaceKind::Ethernet});
}

std::optional<CardDeviceDialog::Detected> DialogM300::Detect()
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    M300Setup setup(index);
    if (!setup.Ask("*IDN?").value_or(QByteArray()).contains("M300")) {
        WriteTrace("Autodetect: Invalid answer", device.name);
        return std::nullopt;
    }
    return Detected{device.type, ReadM300Cards(setup)};
}

void RegisterM300Dialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::M300},
                         [](const DriverCall& call) { return DialogM300(call.index).DoModal() == IdOk; });
    RegisterDriverDialog(DEV_CMD_SETUP_EDIT, {DeviceType::M300},
                         [](const DriverCall& call) { return ShowCardSetup<M300SetupInfo>(call, M300Family()); });
}
