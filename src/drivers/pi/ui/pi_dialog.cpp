#include "drivers/pi/ui/pi_dialog.h"

#include "drivers/kit/driver_dialogs.h"
#include "drivers/pi/pi_driver.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int NumberWidth = 10;
constexpr double LowestAmbientTemperature = -273;
constexpr double HighestAmbientTemperature = 2000;

} // namespace

DialogPIDevice::DialogPIDevice(int deviceIndex)
    : CameraDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex,
                   PIDriver::SettingsOf(GetDevice(deviceIndex))),
      m_camera(PIDriver::SettingsOf(device)), m_edited(m_camera)
{
    AddCommonFields(Body().Group("Common settings:"));
    Form camera = Body().Group("Camera").EnabledIf([this] { return !readOnly; });
    camera.Edit(IdSerialNumber, "Serial number:", m_edited.serialNumber).Width(NumberWidth);
    camera.Number(IdEmissivity, "Emissivity (0-1):", m_edited.emissivity).Range(0, 1).Width(NumberWidth);
    camera.Number(IdTransmissivity, "Transmissivity (0-1):", m_edited.transmissivity).Range(0, 1).Width(NumberWidth);
    const auto hasAmbient =
        camera.Check(IdHasAmbientTemperature, "Ambient temperature:", m_edited.hasAmbientTemperature);
    camera.Beside(hasAmbient)
        .Number(IdAmbientTemperature, {}, m_edited.ambientTemperature)
        .Range(LowestAmbientTemperature, HighestAmbientTemperature)
        .Width(NumberWidth)
        .Unit("°C")
        .EnabledIf(hasAmbient);
    camera.Number(IdFocus, "Motor focus (0-100):", m_edited.focus).Range(0, PIDeviceInfo::LastFocus).Width(NumberWidth);
    AddCameraButtons();
}

void DialogPIDevice::StoreCamera()
{
    m_camera.serialNumber = m_edited.serialNumber;
    m_camera.emissivity = m_edited.emissivity;
    m_camera.transmissivity = m_edited.transmissivity;
    m_camera.hasAmbientTemperature = m_edited.hasAmbientTemperature;
    m_camera.ambientTemperature = m_edited.ambientTemperature;
    m_camera.focus = m_edited.focus;
}

void RegisterPIDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::PI},
                         [](const DriverCall& call) { return DialogPIDevice(call.index).Run(); });
}
