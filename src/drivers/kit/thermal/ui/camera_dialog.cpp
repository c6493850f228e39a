#include "drivers/kit/thermal/ui/camera_dialog.h"

#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/thermal/ui/ir_options_dialog.h"
#include "engine/devices/commands/command_processor.h"
#include "workbench/main/window_openers.h"

CameraDialog::CameraDialog(const UiText& title, int deviceIndex, CameraSettings& settings)
    : DeviceDialog(title, deviceIndex), m_settings(settings), m_options(settings.image)
{
}

void CameraDialog::AddCommonFields(Form form)
{
    AddActiveCheck(form, IdActive);
    AddSpecifierCombo(form, IdSpecifier);
    AddCommentEdit(form, IdComment);
}

void CameraDialog::AddCameraButtons()
{
    AddEndButton(IdZones, "Zone and channel settings...", IdZones, ButtonPlace::Left).SetEnabled(!readOnly);
    AddButton(IdOptions, "Options...", [this] { DialogIRDeviceOptions(m_options).DoModal(); }).SetEnabled(!readOnly);
}

void CameraDialog::StoreSettings()
{
    if (readOnly) {
        StoreWhileMeasured();
        return;
    }
    StoreCamera();
    ThermoViewSettings& image = m_settings.image;
    m_options.zones = image.zones;
    m_options.temperatureUnit = image.temperatureUnit;
    CopyImageOptions(m_options, image);
    // The flips and rotations may be others.
    ResizeImage(image, image.sensorWidth, image.sensorHeight);
}

bool CameraDialog::Run()
{
    const int result = DoModal();
    if (result == IdZones)
        OpenZoneWindow();
    return result == IdOk || result == IdZones;
}

void CameraDialog::OpenZoneWindow()
{
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    if (!PrepareZoneWindow())
        return;
    TheEditedCamera() = index;
    OpenWindow({.kind = WindowKind::ThermalDevice, .parameters = ThermalRequest{index}}, WindowReuse::AlwaysNew);
}
