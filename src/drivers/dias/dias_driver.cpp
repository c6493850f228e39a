#include "drivers/dias/dias_driver.h"

#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/strings/identifiers.h"
#include "common/texts.h"
#include "drivers/dias/dias_cameras.h"
#include "drivers/dias/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/thermal/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/settings/files/file_selection.h"

#include <QUuid>

namespace {

constexpr float AbsoluteZero = -273.15f;

/// What the user wants to measure with. Anything but `DEV_STATUS_CONTINUE`: nothing.
DeviceStatus AskForRecording(const DriverCall& call, DiasSettings& settings)
{
    settings.simulationFile = SelectIrFile();
    settings.simulates = true;
    call.ChangeSettings().serial = FormatGuid(QUuid::createUuid());
    return settings.simulationFile.isEmpty() ? DEV_STATUS_CANCELLED : DEV_STATUS_CONTINUE;
}

/// The name tells the model, which may be another than the user has chosen.
void TakeOverModel(const DriverCall& call, const QString& name)
{
    DeviceType type = call.device.type;
    if (name.contains("PYROLINE"))
        type = DeviceType::PYROLINE;
    else if (name.contains("PYROVIEW"))
        type = DeviceType::PYROVIEW;
    if (type == call.device.type)
        return;
    int specifier = 1;
    while (specifier < MaxSpecifier && FindDevice(type, specifier) != NoDevice)
        ++specifier;
    SetDeviceIdentity(GetDevice(call.index), {type, specifier});
}

DeviceStatus AskForCamera(const DriverCall& call)
{
    constexpr int ExtraWidth = 150;
    const std::optional<std::vector<DiasCameraName>> cameras = SearchDiasCameras();
    if (!cameras)
        return DEV_STATUS_ERROR;
    if (cameras->empty()) {
        ServiceMessage(text::NoCameraFound);
        return DEV_STATUS_CANCELLED;
    }
    QStringList names;
    for (const DiasCameraName& camera : *cameras)
        names += camera.name;
    const int chosen = RunSelectionWindow(names, text::SelectDevice, -1, ExtraWidth);
    if (chosen < 0)
        return DEV_STATUS_CANCELLED;
    call.ChangeSettings().serial = names[chosen];
    TakeOverModel(call, names[chosen]);
    return DEV_STATUS_CONTINUE;
}

DeviceStatus AskForSource(const DriverCall& call, DiasSettings& settings)
{
    switch (
        ShowRequestDialog(text::ZelkMessage, text::DiasSourceQuestion, text::DiasCamera, text::DiasSimulationFile)) {
    case REQ_YES:
        return AskForCamera(call);
    case REQ_NO:
        return AskForRecording(call, settings);
    default:
        return DEV_STATUS_CANCELLED;
    }
}

} // namespace

DiasDriver::DiasDriver() : CameraDriver("Dias", {DeviceType::PYROVIEW, DeviceType::PYROLINE}) {}

DriverAnswer DiasDriver::SetDefaults(const DriverCall& call)
{
    CameraDriver::SetDefaults(call);
    call.ChangeSettings().interfaceType = InterfaceType::INTERN;
    DiasSettings& settings = SettingsOf(call.own);
    // A copy gets the camera of its model.
    if (call.block.parameter != 0)
        return DEV_STATUS_CONTINUE;

    DeviceStatus status = LoadDiasLibrary() ? AskForSource(call, settings) : DEV_STATUS_CANCELLED;
    settings.isLineCamera = call.device.type == DeviceType::PYROLINE;
    if (status == DEV_STATUS_CONTINUE) {
        const bool isRead = OpenDiasCamera(call.index, settings) && ReadDiasCamera(settings);
        CloseDiasCamera(settings);
        if (!isRead) {
            ServiceMessage(text::NoCameraFound);
            status = DEV_STATUS_ERROR;
        }
    }
    if (status != DEV_STATUS_CONTINUE) {
        FreeDeviceData(call);
        return status;
    }
    if (!settings.isLineCamera)
        AddWholeImageZone(settings.image);
    return GetChannelNames(call);
}

DriverAnswer DiasDriver::GetChannelNames(const DriverCall& call)
{
    DiasSettings& settings = SettingsOf(call.own);
    settings.isLineCamera = call.device.type == DeviceType::PYROLINE;
    settings.UpdateImageSize();
    return CameraDriver::GetChannelNames(call);
}

DriverAnswer DiasDriver::Open(const DriverCall& call)
{
    Close(call); // A measurement takes the camera over from a window.
    return LoadDiasLibrary() && OpenDiasCamera(call.index, SettingsOf(call.own)) ? DEV_STATUS_CONTINUE
                                                                                 : DEV_STATUS_ERROR;
}

DriverAnswer DiasDriver::Close(const DriverCall& call)
{
    CloseDiasCamera(SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DiasDriver::TestDevice(const DriverCall& call)
{
    if (SettingsOf(call.own).camera != 0)
        return DEV_STATUS_CONTINUE;
    if (!LoadDiasLibrary())
        return DEV_STATUS_ERROR;
    if (!SettingsOf(call.own).simulates)
        return FindDiasCamera(call.device.serial) != 0 ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
    const OpenedDevice opened(call.index);
    return opened ? DEV_STATUS_CONTINUE : opened.FailureStatus();
}

DriverAnswer DiasDriver::GetDeviceInfo(const DriverCall& call)
{
    if (!call.device.deviceInfoRead && !CheckDeviceCommunication(call.index))
        return DEV_STATUS_ERROR;
    return CameraDriver::GetDeviceInfo(call);
}

DriverAnswer DiasDriver::OtherCommand(const DriverCall& call)
{
    const DiasSettings& settings = SettingsOf(call.own);
    if (call.block.code == DEV_CMD_GAP_PREPARE) {
        ExpectDiasImages(settings);
        return DEV_STATUS_CONTINUE;
    }
    // What the camera tells of itself is not worth a measurement.
    const bool hasNewZones =
        call.block.code == DEV_CMD_IR_UPDATE_CONFIG && settings.image.zoneSaveState == ZoneSaveState::Saved;
    if (hasNewZones && settings.image.CountMeasuringZones() == 0 && !settings.ShowsCurve())
        call.ChangeSettings().active = false;
    return CameraDriver::OtherCommand(call);
}

std::unique_ptr<FrameSource> DiasDriver::OpenSource(const DriverCall& call, CameraSettings&)
{
    return DiasFrames::Start(SettingsOf(call.own));
}

std::vector<DeviceChannelInfo> DiasDriver::ChannelsOf(const CameraSettings& settings) const
{
    const auto& own = static_cast<const DiasSettings&>(settings);
    std::vector<DeviceChannelInfo> channels;
    const auto add = [&channels](const QString& name, const QString& unit) {
        channels.push_back(MakeChannelInfo(name, unit));
        channels.back().decimals = unit.isEmpty() ? 0 : 1;
    };
    const QString& degrees = own.image.temperatureUnit;
    add("CT", degrees);
    add("CT_OK", {});
    add("ST", degrees);
    add("ST_OK", {});
    std::ranges::move(CameraFunctions::ChannelsOf(settings), std::back_inserter(channels));
    for (int pixel = 1; own.ShowsCurve() && pixel <= own.width; ++pixel)
        add(QString::number(pixel), degrees);
    return channels;
}

void DiasDriver::WriteValues(CameraSession& session, ScanRecord record) const
{
    int channel = 0;
    const auto add = [&](float value, bool isValid = true) {
        SetScanValue(record, channel++, isValid ? ValueStatus::Valid : ValueStatus::Error, value);
    };
    const DiasValues& values = static_cast<const DiasFrames&>(session.Source()).Values();
    add(values.ct, values.ctOk > 0);
    add(static_cast<float>(values.ctOk));
    add(values.st, values.stOk > 0);
    add(static_cast<float>(values.stOk));
    for (const ZoneValue& zone : session.ZoneValues())
        SetScanValue(record, channel++, zone.status, zone.value);
    const ThermoViewSettings& image = session.Image();
    for (int pixel = 0; !image.hasRows && pixel < image.width; ++pixel) {
        const float degrees = image.PixelTemperature(session.Frame().pixels, pixel, 0);
        add(degrees, degrees > AbsoluteZero); // The highest counts, which are no temperature, end below it.
    }
}

bool DiasDriver::HasSameImages(const CameraSettings& settings, const CameraSettings& other) const
{
    return CameraFunctions::HasSameImages(settings, other) &&
           static_cast<const DiasSettings&>(settings).frames == static_cast<const DiasSettings&>(other).frames;
}
