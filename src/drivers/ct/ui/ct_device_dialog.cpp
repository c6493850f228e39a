#include "drivers/ct/ui/ct_device_dialog.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "drivers/ct/ct_exchange.h"
#include "drivers/ct/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"

DialogCTDevice::DialogCTDevice(int deviceIndex) : DriverSettingsDialog(deviceIndex)
{
    Form read = Body().Group("Channels to read:");
    read.Check(IdTarget, "Target temperature", settings.channelRead[0]).SetEnabled(!readOnly);
    read.Check(IdHead, "Head temperature", settings.channelRead[1]).SetEnabled(!readOnly);
    read.Check(IdBox, "Box temperature", settings.channelRead[2]).SetEnabled(!readOnly);
    AddButton(IdInfo, "Info", [this] { ShowInfo(); });
}

void DialogCTDevice::ShowInfo() const
{
    const std::optional<CTIdentity> identity = [this] {
        const WaitCursor waitCursor;
        return ReadCTIdentity(index);
    }();
    if (!identity)
        return ServiceMessage(text::DeviceNotReady);
    ShowMessage(Format(text::CTInformation, identity->firmware, identity->serialNumber), PromptIcon::Information);
}

void RegisterCTDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::CT},
                         [](const DriverCall& call) { return DialogCTDevice(call.index).DoModal() == IdOk; });
}
