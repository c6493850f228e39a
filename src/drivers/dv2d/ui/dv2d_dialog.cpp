#include "drivers/dv2d/ui/dv2d_dialog.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "drivers/dv2d/dv2d_driver.h"
#include "drivers/dv2d/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "workbench/main/view_closing.h"

namespace {

constexpr int UnitLength = 10;
constexpr int NumberWidth = 8;
constexpr int ListWidth = 305;
constexpr int LargestSide = 0xFFFF;

} // namespace

DialogDV2DDevice::DialogDV2DDevice(int deviceIndex)
    : CameraDialog("DV2D", deviceIndex, DV2DDriver::SettingsOf(GetDevice(deviceIndex))),
      m_camera(DV2DDriver::SettingsOf(device)), m_edited(m_camera), m_width(m_camera.image.sensorWidth),
      m_height(m_camera.image.sensorHeight), m_inputCount(static_cast<int>(m_camera.inputs.size()) - 1),
      m_trigger(device.trigger), m_list(new DV2DListCtrl(m_edited.inputs, readOnly && m_camera.mode != DV2DMode::F2D))
{
    Form common = Body().Group("Common settings:");
    AddCommonFields(common);
    m_mode = common.Choice(IdMode, "Driver type:", m_edited.mode,
                           {"F2D: Single data points to 2D transformation",
                            "MIV: Combining multiple images to one view", "DLL: Customer specific DLL view"});
    m_mode.SetEnabled(!readOnly).OnChange([this] { ChangeMode(); });
    Form sides = Body().Row();
    Form left = sides.Column();
    AddField(left);
    AddExtras(left);
    AddInputs(sides.Column());
    AddCameraButtons();
}

void DialogDV2DDevice::AddField(Form form)
{
    const bool isMatrixGiven = TakeLibraryMatrix(index, m_edited);
    const auto isField = [this] { return m_mode->currentIndex() == static_cast<int>(DV2DMode::F2D); };
    Form field = form.Group("Field").VisibleIf(isField);
    field.ChoiceOfValues(IdAverage, "Average value:", m_edited.averageValue,
                         NumberItems(1, DV2DSettings::MostAverages));
    field.Choice(IdIsolineCount, "Number isolines:", m_edited.isolineCount, NumberTexts(0, DV2DSettings::MostIsolines));
    field.Number(IdIsolineDistance, "Distance between isolines:", m_edited.isolineDistance).Width(NumberWidth);
    Form size = field.Row("Image size:").EnabledIf([this] { return !readOnly; });
    size.Number(IdWidth, "x:", m_width).Range(1, LargestSide).Width(NumberWidth);
    size.Number(IdHeight, "y:", m_height).Range(1, LargestSide).Width(NumberWidth);
    Form matrix = field.Row("Matrix size:").EnabledIf([this, isMatrixGiven] { return !readOnly && !isMatrixGiven; });
    matrix.Number(IdColumns, "m:", m_edited.matrixM).Width(NumberWidth);
    matrix.Number(IdRows, "n:", m_edited.matrixN).Width(NumberWidth);
}

void DialogDV2DDevice::AddExtras(Form form)
{
    Form extras = form.Group("Extras:");
    const auto trigger = extras.Check(IdTrigger, "Trigger project in case of new data", m_trigger);
    trigger.SetEnabled(!readOnly);
    AddTimeoutEdit(extras).EnabledIf(trigger);
    extras.Edit(IdUnit, "Unit:", m_edited.image.temperatureUnit).MaxLength(UnitLength).SetEnabled(!readOnly);
}

void DialogDV2DDevice::AddInputs(Form form)
{
    Form inputs =
        form.Group("Inputs").VisibleIf([this] { return m_mode->currentIndex() != static_cast<int>(DV2DMode::DLL); });
    m_count = inputs.Choice(IdInputCount, "Number of inputs:", m_inputCount, NumberTexts(1, DV2DSettings::MostInputs));
    m_count.SetEnabled(!readOnly).OnChange([this] { ChangeInputCount(); });
    m_list->setMinimumWidth(ListWidth);
    inputs.Add(IdInputs, m_list);
    m_list->ShowChannels(m_edited.mode == DV2DMode::F2D);
}

void DialogDV2DDevice::ChangeMode()
{
    const auto mode = static_cast<DV2DMode>(m_mode->currentIndex());
    const bool hadChannels = m_list->GetColumnCount() > DV2DListCtrl::ChannelColumn;
    m_list->ReadBack();
    if (mode == DV2DMode::DLL || (mode == DV2DMode::F2D && !hadChannels))
        m_edited.inputs.clear();
    if (mode != DV2DMode::DLL && m_edited.inputs.empty()) {
        m_edited.inputs.resize(1);
        m_edited.inputs[0].device = GetDevice(0).Id();
        m_count->setCurrentIndex(0);
    }
    m_list->ShowChannels(mode == DV2DMode::F2D);
}

void DialogDV2DDevice::ChangeInputCount()
{
    m_list->ReadBack();
    DV2DInputDeviceInfo last = m_edited.inputs.empty() ? DV2DInputDeviceInfo() : m_edited.inputs.back();
    last.channelName.clear();
    m_edited.inputs.resize(m_count->currentIndex() + 1, last);
    m_list->Fill();
}

void DialogDV2DDevice::StoreCamera()
{
    m_list->CommitEdit();
    m_list->ReadBack();
    if (m_edited.mode == DV2DMode::DLL)
        m_edited.inputs.clear();
    m_edited.Clamp();
    if (m_width != m_camera.image.sensorWidth || m_height != m_camera.image.sensorHeight)
        CloseAllViewsAndGlobalWindows(nullptr, true);
    ResizeImage(m_edited.image, m_width, m_height);
    m_camera = m_edited;
    device.trigger = m_trigger;
    StoreTimeout();
    for (const DeviceId& input : m_camera.InputDevices()) {
        if (FindDevice(input.type, input.specifier) < 0)
            ServiceMessageText(Format(text::FieldDeviceNotFound, GetDeviceName(input.type, input.specifier)));
    }
    UpdateExtraChannels(index, m_camera);
    m_isUsable = DetermineDV2DImageFormat(index, m_camera);
    if (!m_isUsable)
        ServiceMessage(text::FieldConfigurationError);
}

void DialogDV2DDevice::StoreWhileMeasured()
{
    m_list->CommitEdit();
    m_list->ReadBack();
    m_edited.Clamp();
    auto& measurement = Connected<DeviceMeasurementHooks>();
    measurement.SuspendOnline(index);
    m_camera.TakeWhileMeasured(m_edited);
    StoreTimeout();
    measurement.ResumeDevice(index);
}

void RegisterDV2DDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG, {DeviceType::DV2D},
                         [](const DriverCall& call) { return DialogDV2DDevice(call.index).Run(); });
}
