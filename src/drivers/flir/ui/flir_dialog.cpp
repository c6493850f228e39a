#include "drivers/flir/ui/flir_dialog.h"

#include "common/numbers/number_text.h"
#include "drivers/flir/flir_driver.h"
#include "drivers/flir/texts.h"
#include "drivers/kit/driver_dialogs.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/files/file_selection.h"

namespace {

constexpr int NumberWidth = 10;

std::function<bool()> IsNumber(const Field<XEdit>& edit)
{
    return [edit] {
        bool valid = true;
        ParseFloatValue(edit->text(), &valid);
        return valid;
    };
}

} // namespace

DialogFlirDevice::DialogFlirDevice(int deviceIndex)
    : CameraDialog(GetDeviceTypeName(GetDevice(deviceIndex).type), deviceIndex,
                   FlirDriver::SettingsOf(GetDevice(deviceIndex))),
      m_camera(FlirDriver::SettingsOf(device)), m_connection(m_camera.connectionKind),
      m_emissivity(FloatToString(m_camera.objectEmissivity)), m_distance(FloatToString(m_camera.objectDistance)),
      m_ambientTemperature(FloatToString(m_camera.ambientTemperature)), m_range(m_camera.image.rangeIndex),
      m_unit(m_camera.unitCode), m_frameRate(m_camera.frameRateIndex)
{
    if (!m_camera.connectionText.isEmpty()) {
        QString* const texts[] = {&m_address, &m_serial, &m_path};
        *texts[static_cast<int>(m_connection)] = m_camera.connectionText;
    }
    AddCommonFields(Body().Group("Common settings:"));
    AddConnection();
    AddMeasurement();
    AddCameraButtons();
    AddTestButton();
}

void DialogFlirDevice::AddConnection()
{
    const DeviceType family = GetDeviceFamily(device.type);
    Form connection = Body().Group("Connection");
    const auto kind = connection.Radios(
        {}, m_connection, {{IdEthernet, "Ethernet"}, {IdFireWire, "FireWire"}, {IdFile, "File"}}, Qt::Horizontal);
    kind.SetEnabled(!readOnly);
    kind->Button(0)->setEnabled(!readOnly && family != DeviceType::SC640);
    kind->Button(1)->setEnabled(!readOnly && family != DeviceType::A320);
    const auto isChosen = [this, kind](FlirConnection wanted) {
        return [this, kind, wanted] { return !readOnly && kind->Index() == static_cast<int>(wanted); };
    };
    connection.IpAddress(IdAddress, "IP address:", m_address).EnabledIf(isChosen(FlirConnection::Ethernet));
    connection.Edit(IdSerial, "Serial number:", m_serial).EnabledIf(isChosen(FlirConnection::FireWire));
    const auto path = connection.Edit(IdPath, "File:", m_path).EnabledIf(isChosen(FlirConnection::File));
    const auto browse = [path] {
        if (const QString chosen = SelectFile({}, text::FlirFiles, "fpf;seq"); !chosen.isEmpty())
            path->setText(chosen);
    };
    connection.Beside(path).BrowseButton(IdBrowse, browse).EnabledIf(isChosen(FlirConnection::File));
}

void DialogFlirDevice::AddMeasurement()
{
    Form measurement = Body().Group("Measurement settings:").EnabledIf([this] { return !readOnly; });
    const auto emissivity = measurement.Edit(IdEmissivity, "Emissivity:", m_emissivity).Width(NumberWidth);
    emissivity.Check(IsNumber(emissivity), text::InvalidEmissivity);
    const auto distance = measurement.Edit(IdDistance, "Distance to object:", m_distance).Width(NumberWidth).Unit("m");
    distance.Check(IsNumber(distance), text::InvalidDistance);
    measurement.Edit(IdAmbientTemperature, "Ambient temperature:", m_ambientTemperature).Width(NumberWidth).Unit("°C");
    measurement.Choice(IdRange, "Measurement range:", m_range, {"1", "2", "3", "4"});
    measurement.Choice(IdUnit, "Temperature unit:", m_unit, {"°C", "°F", "K"});
    measurement.Choice(IdFrameRate, "Frame rate:", m_frameRate, {"60Hz", "30Hz", "15Hz", "9Hz", "7.5Hz", "3.75Hz"})
        .SetVisible(device.type == DeviceType::A325);
}

void DialogFlirDevice::StoreConnection()
{
    const QString* const texts[] = {&m_address, &m_serial, &m_path};
    m_camera.connectionKind = m_connection;
    m_camera.connectionText = *texts[static_cast<int>(m_connection)];
    m_camera.TellAddress(device);
}

void DialogFlirDevice::StoreCamera()
{
    StoreConnection();
    m_camera.objectEmissivity = static_cast<float>(ParseFloatValue(m_emissivity));
    m_camera.objectDistance = static_cast<float>(ParseFloatValue(m_distance));
    m_camera.ambientTemperature = static_cast<float>(ParseFloatValue(m_ambientTemperature));
    m_camera.image.rangeIndex = m_range;
    m_camera.unitCode = m_unit;
    m_camera.frameRateIndex = m_frameRate;
    m_camera.SetModel(device.type);
}

void RegisterFlirDialog()
{
    RegisterDriverDialog(DEV_CMD_SETTINGS_DIALOG,
                         {DeviceType::A20, DeviceType::A40, DeviceType::A320, DeviceType::A325, DeviceType::SC640},
                         [](const DriverCall& call) { return DialogFlirDevice(call.index).Run(); });
}
