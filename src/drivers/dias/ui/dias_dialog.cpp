#include "drivers/dias/ui/dias_dialog.h"

#include "common/numbers/number_text.h"
#include "drivers/dias/dias_driver.h"
#include "drivers/kit/driver_dialogs.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int NumberWidth = 8;

/// Takes the nearest value that the camera knows.
Bound<QString> ClampedNumber(int& value, int most)
{
    return {[&value] { return QString::number(value); },
            [&value, most](const QString& typed) { value = ParseIntValue(typed, nullptr, 1, most); }};
}

} // namespace

DialogDiasDevice::DialogDiasDevice(int deviceIndex)
    : CameraDialog(GetDevice(deviceIndex).name, deviceIndex, DiasDriver::SettingsOf(GetDevice(deviceIndex))),
      m_camera(DiasDriver::SettingsOf(device)), m_edited(m_camera)
{
    Form fields = Body().Group("Common settings:");
    AddCommonFields(fields);
    fields.Display(IdCamera, "Camera:", m_camera.simulates ? m_camera.simulationFile : device.serial);
    AddMeasurementSettings(Body().Group("Measurement settings:").EnabledIf([this] { return !readOnly; }));
    AddCameraButtons();
    AddTestButton();
}

void DialogDiasDevice::AddMeasurementSettings(Form form)
{
    form.Edit(IdAveraging, "Averaging:", ClampedNumber(m_edited.averaging, DiasSettings::MostAveraging))
        .Width(NumberWidth);
    form.Edit(IdFrames, "Number of frames:", ClampedNumber(m_edited.frames, DiasSettings::MostFrames))
        .Width(NumberWidth);
    form.ChoiceOfValues(IdRange, "Measurement range:", m_edited.image.rangeIndex,
                        NumberItems(1, DiasSettings::RangeCount));
    form.Number(IdAmbientTemperature, "Ambient temperature:", m_edited.ambientTemperature)
        .Width(NumberWidth)
        .Unit("°C");
    form.Choice(IdSingleTrigger, "Single trigger:", m_edited.singleTrigger,
                {"No trigger", "Level on camera IN2", "Edge on camera IN2"});
    form.Choice(IdSequenceTrigger, "Sequence trigger:", m_edited.sequenceTrigger,
                {"No trigger", "Level on camera IN3", "Edge on camera IN3 with re-trigger", "Level on signal threshold",
                 "Edge on signal threshold with re-trigger", "Edge on signal threshold without retrigger",
                 "Only start of sequence"});
}

void DialogDiasDevice::StoreCamera()
{
    // With one line there are no zones to draw, and with several there is no curve.
    const bool wasSingle = m_camera.frames == 1;
    const bool isSingle = m_edited.frames == 1;
    const bool changesKind = isSingle ? !wasSingle && m_camera.isLineCamera : wasSingle;
    m_camera.averaging = m_edited.averaging;
    m_camera.frames = m_edited.frames;
    m_camera.ambientTemperature = m_edited.ambientTemperature;
    m_camera.image.rangeIndex = m_edited.image.rangeIndex;
    m_camera.singleTrigger = m_edited.singleTrigger;
    m_camera.sequenceTrigger = m_edited.sequenceTrigger;
    m_camera.UpdateImageSize();
    if (!changesKind)
        return;
    m_camera.image.zones.clear();
    if (!isSingle)
        AddWholeImageZone(m_camera.image);
}

bool DialogDiasDevice::PrepareZoneWindow()
{
    return CheckDeviceCommunication(index, TestReport::OnFailure);
}

void RegisterDiasDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::PYROLINE, DeviceType::PYROVIEW},
                         [](const DriverCall& call) { return DialogDiasDevice(call.index).Run(); });
}
