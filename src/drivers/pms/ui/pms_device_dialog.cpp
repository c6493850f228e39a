#include "drivers/pms/ui/pms_device_dialog.h"

#include "drivers/kit/driver_dialogs.h"
#include "drivers/pms/pms_driver.h"
#include "engine/devices/table/device_types.h"

DialogPMSDevice::DialogPMSDevice(int deviceIndex)
    : DeviceDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex),
      m_settings(PMSDriver::SettingsOf(device))
{
    AddCommonFields(Body().Group("Common settings:"), IdActive, IdSpecifier, IdComment, {.portEditable = true});
    Form sampling = Body().Group("Device settings:");
    sampling.Number(IdSampleRate, "Sample rate [s]:", m_settings.sampleRate)
        .Range(0, PMSDeviceInfo::LongestSampleRate)
        .SetEnabled(!readOnly);
    sampling.Check(IdAutomaticStart, "Automatic start/stop of device", m_settings.automaticStart).SetEnabled(!readOnly);
    AddSamplingButton(sampling);
    AddTestButton();
}

void DialogPMSDevice::StoreSettings()
{
    // A measurement is reading them.
    if (readOnly)
        return;
    PMSDriver::SettingsOf(device) = m_settings;
    device.channels = m_settings.ChannelCount();
}

void RegisterPMSDialogs()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::PMS},
                         [](const DriverCall& call) { return DialogPMSDevice(call.index).DoModal() == IdOk; });
}
