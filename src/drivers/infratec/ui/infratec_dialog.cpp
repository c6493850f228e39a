#include "drivers/infratec/ui/infratec_dialog.h"

#include "drivers/infratec/infratec_driver.h"
#include "drivers/kit/driver_dialogs.h"
#include "engine/devices/table/device_types.h"

DialogInfraTecDevice::DialogInfraTecDevice(int deviceIndex)
    : CameraDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex,
                   InfraTecDriver::SettingsOf(GetDevice(deviceIndex))),
      m_camera(InfraTecDriver::SettingsOf(device))
{
    Form fields = Body().Group("Common settings:");
    AddCommonFields(fields);
    fields.Display(IdSource, "Camera:", m_camera.sourceName.toUpper());
    AddCameraButtons();
    AddTestButton();
}

void DialogInfraTecDevice::StoreCamera()
{
    if (m_camera.image.zones.empty())
        AddWholeImageZone(m_camera.image);
}

void RegisterInfraTecDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::VARIOCAM, DeviceType::VARIOSCAN, DeviceType::VARIOTHERM},
                         [](const DriverCall& call) { return DialogInfraTecDevice(call.index).Run(); });
}
