#include "drivers/dv2d/dv2d_driver.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/numbers/bit_buffer.h"
#include "common/numbers/numeric.h"
#include "common/strings/identifiers.h"
#include "drivers/dv2d/joined_cameras.h"
#include "drivers/dv2d/texts.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/start_messages.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/plugin_device_hooks.h"

#include <QUuid>

namespace {

constexpr int DefaultSide = 500;
constexpr double DefaultTimeout = 15;
constexpr double FieldInterval = 2;
constexpr double LibraryInterval = 120;
constexpr float HighestTemperature = 2000;
constexpr float HighestInWindow = 100;

PluginDeviceHooks& Library()
{
    return Connected<PluginDeviceHooks>();
}

/// A field has values only while its inputs are measured. A window still needs its area, to draw the zones.
class EmptyImage final : public FrameSource {
public:
    DeviceStatus Take(std::span<std::byte> frame) override
    {
        std::ranges::fill(frame, std::byte{0});
        return DEV_STATUS_DONE;
    }
};

/// Images of the custom library.
class LibraryFrames final : public FrameSource {
public:
    LibraryFrames(int device, bool forWindow) : m_device(device), m_forWindow(forWindow) {}

    void Request() override { m_step = 0; }

    DeviceStatus Take(std::span<std::byte> frame) override
    {
        const int size = static_cast<int>(frame.size());
        if (m_forWindow)
            return StatusOf(Library().DLLGetScanData(m_device, frame, size));
        // The library keeps a state of its own in there during a poll.
        DeviceInterfaceData& device = GetDevice(m_device);
        const int ownStep = std::exchange(device.pollStep, m_step);
        const std::optional<PluginDeviceData> data = Library().DLLGetData(m_device, frame, size);
        m_step = std::exchange(device.pollStep, ownStep);
        m_time = data ? data->dataTime : std::nullopt;
        return StatusOf(data ? std::optional(data->result) : std::nullopt);
    }

    void Complete(ThermalFrame& frame) override
    {
        frame.time = m_time.value_or(frame.time);
        if (!m_forWindow)
            Library().DLLDataComputations(m_device, frame.pixels);
    }

private:
    static DeviceStatus StatusOf(std::optional<int> answer)
    {
        const auto status = static_cast<DeviceStatus>(answer.value_or(0));
        return status == DEV_STATUS_DONE || status == DEV_STATUS_BUSY ? status : DEV_STATUS_ERROR;
    }

    const int m_device;
    const bool m_forWindow;
    int m_step = 0;
    std::optional<TimeValue> m_time;
};

void TellZones(int index, const ThermoViewSettings& image)
{
    std::vector<PluginZone> zones;
    for (const ZoneInfo& zone : image.zones) {
        const auto corner = [](float position) { return static_cast<int>(position); };
        zones.push_back({{corner(zone.x1), corner(zone.y1), corner(zone.x2), corner(zone.y2)},
                         static_cast<int>(zone.computation),
                         static_cast<int>(zone.kind)});
    }
    Library().DLLDV2DZoneInfo(index, zones);
    Library().DLLDeviceZoneInfo(index, zones, image.sensorWidth, image.sensorHeight);
}

bool TakeLibraryFormat(int index, DV2DSettings& settings)
{
    const std::optional<PluginHardwareInfo> info = Library().DLLGetDeviceHardwareInfo(index);
    if (!info) {
        ReportStartProblem(LoadResourceText(text::FieldLibraryMissing));
        return false;
    }
    ThermoViewSettings& image = settings.image;
    image.bytesPerPixel = info->bytesPerValue;
    image.pixelFormat = static_cast<PixelFormat>(info->valueEncoding);
    ResizeImage(image, info->width, info->height);
    image.rangeMin = static_cast<float>(info->lowerLimit);
    image.rangeMax = static_cast<float>(info->upperLimit);
    image.scaleMin = image.rangeMin;
    image.scaleMax = image.rangeMax;
    image.calibrationBase = info->calibrationBase;
    image.calibrationStep = info->calibrationStep;
    for (std::size_t entry = 0; entry < image.calibrationTable.size(); ++entry) {
        const float count = static_cast<float>(entry) * info->tableFactor + info->tableOffset;
        image.calibrationTable[entry] = static_cast<std::uint16_t>(TruncateToInt(count));
    }
    if (!info->serial.isEmpty())
        GetDevice(index).serial = info->serial;
    return image.FrameSize() > 0;
}

void SetScale(const DV2DSettings& settings, ThermoViewSettings& image)
{
    using enum ThermalDisplayFlag;
    image.hasRows = true;
    image.scaleMin = 0;
    image.scaleMax = settings.window ? HighestInWindow : HighestTemperature;
    image.displayFlags.Clear({HideColorBar, ScaleGiven});
    if (!settings.window)
        return;
    image.displayFlags.Clear(AutomaticScaling);
    if (settings.mode == DV2DMode::F2D)
        image.displayFlags.Set({HideColorBar, ScaleGiven});
}

/// The zones with pixels that got no temperature.
std::vector<ZoneValue> HighestOfZones(const CameraSession& session)
{
    ThermoViewSettings probe = session.Image();
    for (ZoneInfo& zone : probe.zones) {
        zone.extremeMode = ExtremeMode::Single;
        if (zone.computation != ZoneComputation::Ignore)
            zone.computation = ZoneComputation::Maximum;
    }
    std::vector<ZoneValue> highest;
    probe.ComputeZoneValues(session.Frame().pixels, highest);
    return highest;
}

void CombineInputs(int index, const DV2DSettings& settings, bool combine)
{
    if (settings.mode != DV2DMode::MIV)
        return;
    for (const DeviceId& input : settings.InputDevices()) {
        if (const int device = FindDevice(input.type, input.specifier); IsConfiguredDevice(device))
            GetDevice(device).combiningDevice = combine ? index : NoDevice;
    }
}

} // namespace

DV2DDriver::DV2DDriver() : CameraDriver("DV2D", {DeviceType::DV2D}) {}

DriverAnswer DV2DDriver::SetDefaults(const DriverCall& call)
{
    CameraDriver::SetDefaults(call);
    DV2DSettings& settings = SettingsOf(call.own);
    settings.image.SetImageSize(DefaultSide, DefaultSide);
    AddWholeImageZone(settings.image);
    settings.inputs.resize(1);
    if (DeviceCount() > 0)
        settings.inputs[0].device = GetDevice(0).Id();
    settings.identifier = FormatGuid(QUuid::createUuid());
    call.ChangeSettings().serial = settings.identifier;
    call.ChangeSettings().interfaceType = InterfaceType::INTERN;
    call.ChangeSettings().timeout = DefaultTimeout;
    call.ChangeSettings().channels = 1;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DV2DDriver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    CameraDriver::CopySettings(call, target);
    SettingsOf(target).identifier = target.serial = FormatGuid(QUuid::createUuid());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DV2DDriver::TestDevice(const DriverCall&)
{
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DV2DDriver::PrepareMeasurement(const DriverCall& call)
{
    const DriverAnswer answer = CameraDriver::PrepareMeasurement(call);
    if (answer == DEV_STATUS_CONTINUE)
        CombineInputs(call.index, SettingsOf(call.own), true);
    return answer;
}

DriverAnswer DV2DDriver::EndMeasurement(const DriverCall& call)
{
    CombineInputs(call.index, SettingsOf(call.own), false);
    return CameraDriver::EndMeasurement(call);
}

bool DetermineDV2DImageFormat(int index, DV2DSettings& settings)
{
    switch (settings.mode) {
    case DV2DMode::MIV:
        return JoinImageFormats(settings);
    case DV2DMode::DLL:
        return TakeLibraryFormat(index, settings);
    default:
        settings.image.bytesPerPixel = sizeof(float);
        settings.image.pixelFormat = PixelFormat::Celsius;
        return settings.image.FrameSize() > 0;
    }
}

std::unique_ptr<FrameSource> DV2DDriver::OpenSource(const DriverCall& call, CameraSettings& settings)
{
    auto& own = static_cast<DV2DSettings&>(settings);
    own.image.deviceType = static_cast<int>(call.device.type);
    own.image.deviceSpecifier = call.device.specifier;
    SetScale(own, own.image);
    if (own.mode == DV2DMode::MIV) {
        std::unique_ptr<FrameSource> cameras;
        if (own.window)
            cameras = ShowCameras(own);
        else if (JoinImageFormats(own))
            cameras = MeasureCameras(call.index, own);
        else
            ServiceMessage(text::FieldConfigurationError);
        TellZones(call.index, own.image);
        return cameras;
    }
    if (!DetermineDV2DImageFormat(call.index, own))
        return nullptr;
    TellZones(call.index, own.image);
    if (own.mode == DV2DMode::DLL) {
        own.image.frameInterval = LibraryInterval;
        return std::make_unique<LibraryFrames>(call.index, own.window != nullptr);
    }
    own.image.frameInterval = FieldInterval;
    if (own.window)
        return std::make_unique<EmptyImage>();
    TakeLibraryMatrix(call.index, own);
    return MeasureField(call.index, own);
}

std::vector<DeviceChannelInfo> DV2DDriver::ChannelsOf(const CameraSettings& settings) const
{
    std::vector<DeviceChannelInfo> channels = CameraDriver::ChannelsOf(settings);
    for (const QString& name : static_cast<const DV2DSettings&>(settings).extraChannelNames) {
        channels.emplace_back().name = name;
        channels.back().decimals = 1;
    }
    return channels;
}

bool DV2DDriver::HasSameImages(const CameraSettings& settings, const CameraSettings& other) const
{
    return !settings.RecordsImages() || CameraDriver::HasSameImages(settings, other);
}

void DV2DDriver::WriteValues(CameraSession& session, ScanRecord record) const
{
    const auto* combined = dynamic_cast<const CombinedFrames*>(&session.Source());
    const std::vector<ZoneValue> highest =
        combined && combined->HasGaps() ? HighestOfZones(session) : std::vector<ZoneValue>();
    const float limit = CombinedFrames::InvalidFrom(session.Image().pixelFormat);
    int channel = 0;
    for (const ZoneValue& zone : session.ZoneValues()) {
        const bool hasGap = std::size_t(channel) < highest.size() && highest[channel].value >= limit;
        SetScanValue(record, channel++, hasGap ? ValueStatus::NoData : zone.status, hasGap ? 0 : zone.value);
    }

    const int device = session.Image().deviceIndex;
    const qsizetype extra = SettingsOf(GetDevice(device)).extraChannelNames.size();
    if (extra == 0)
        return;
    std::vector<float> values(extra);
    std::vector<int> flags(extra, static_cast<int>(ValueStatus::NoData));
    Library().DLLGetAdditionalDeviceChannelData(device, values, flags);
    for (qsizetype index = 0; index < extra; ++index)
        SetScanValue(record, channel++, static_cast<ValueStatus>(flags[index] & 0xFF), values[index]);
}

DriverAnswer DV2DDriver::ListDigitalOutputs(const DriverCall& call)
{
    const QStringList names = Library().DLLAddDO(call.index).value_or(QString()).split('\n', Qt::SkipEmptyParts);
    for (int number = 0; number < names.size(); ++number) {
        DigitalOutputInfo output = MakeDigitalOutput(call.index, number);
        output.name = Format("%s: %s", call.device.name, names[number].trimmed());
        RegisterDigitalOutput(output);
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DV2DDriver::SwitchDigitalOutputs(const DriverCall& call)
{
    const DigitalOutputGroup& group = call.block.outputs;
    std::vector<std::pair<int, bool>> wanted;
    {
        const auto outputs = DigitalOutputList();
        for (int position = 0; position < group.count; ++position) {
            const DigitalOutputInfo* output = outputs.Find(group.first + position);
            if (output && output->deviceIndex == call.index && TestBit(group.setMask, position))
                wanted.emplace_back(output->outputNumber, TestBit(group.states, position));
        }
    }
    for (const auto& [number, on] : wanted)
        Library().DLLSetDO(call.index, number, on);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DV2DDriver::NoteNewImage(const DriverCall& call)
{
    const std::vector<DeviceId> inputs = SettingsOf(call.own).InputDevices();
    {
        const std::scoped_lock lock(m_mutex);
        std::set<int>& reported = m_newImages[call.index];
        reported.insert(call.block.parameter);
        const auto isMissing = [&](const DeviceId& input) {
            return !reported.contains(FindDevice(input.type, input.specifier));
        };
        if (call.block.parameter >= 0 && std::ranges::any_of(inputs, isMissing))
            return DEV_STATUS_CONTINUE;
        reported.clear();
    }
    if (call.device.trigger)
        NotifyImageReady(call.index, NoDevice);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DV2DDriver::OtherCommand(const DriverCall& call)
{
    if (call.block.code == DEV_CMD_IMAGE_READY)
        return NoteNewImage(call);
    DV2DSettings& settings = SettingsOf(call.own);
    if (call.block.code == DEV_CMD_IR_UPDATE_CONFIG && settings.image.zoneSaveState == ZoneSaveState::Saved)
        UpdateExtraChannels(call.index, settings);
    return CameraDriver::OtherCommand(call);
}

bool TakeLibraryMatrix(int index, DV2DSettings& settings)
{
    std::array size = {settings.matrixM, settings.matrixN};
    if (!Library().DLLF2DInfo(index, size))
        return false;
    settings.matrixM = size[0];
    settings.matrixN = size[1];
    settings.Clamp();
    return true;
}

void UpdateExtraChannels(int index, DV2DSettings& settings)
{
    settings.extraChannelNames = Library().DLLGetAdditionalDeviceChannels(index);
}
