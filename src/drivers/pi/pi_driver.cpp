#include "drivers/pi/pi_driver.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/start_messages.h"
#include "drivers/kit/texts.h"
#include "drivers/pi/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"

#include <cmath>

namespace {

constexpr double Timeout = 10;
constexpr double FrameInterval = 0.02;
constexpr float WholeImage = 1999; ///< further than any camera sees

class PIFrames : public FrameSource {
public:
    PIFrames(std::shared_ptr<PICamera> camera, bool isForWindow)
        : m_camera(std::move(camera)), m_isForWindow(isForWindow)
    {
    }

    void Request() override { m_camera->Request(); }
    DeviceStatus Take(std::span<std::byte> frame) override { return m_camera->Take(frame); }
    /// A window is there before the images have settled, and has a limit of its own.
    std::optional<double> Timeout() const override
    {
        return m_isForWindow ? std::optional(std::numeric_limits<double>::infinity()) : std::nullopt;
    }
    ZelkPITemperatures Temperatures() const { return m_camera->Temperatures(); }

private:
    const std::shared_ptr<PICamera> m_camera;
    const bool m_isForWindow;
};

enum class FocusStep {
    Nearer = 0,
    Farther = 1,
    Ask = 2
};

float AskForFocus(float position)
{
    const QString preset = QString::number(std::lround(position));
    const std::optional<QString> typed = ShowInputWindow({.caption = text::EnterNewFocus, .preset = preset});
    return typed && !typed->isEmpty() ? static_cast<float>(ParseFloatValue(*typed)) : position;
}

float MovedFocus(float position, int step)
{
    constexpr float Distance = 5;
    switch (static_cast<FocusStep>(step)) {
    case FocusStep::Nearer:
        return position - Distance;
    case FocusStep::Farther:
        return position + Distance;
    case FocusStep::Ask:
        return AskForFocus(position);
    }
    return position;
}

} // namespace

PIDriver::PIDriver() : CameraDriver("PI", {DeviceType::PI}) {}

DriverAnswer PIDriver::SetDefaults(const DriverCall& call)
{
    CameraDriver::SetDefaults(call);
    call.ChangeSettings().interfaceType = InterfaceType::INTERN;
    SettingsOf(call.own).image.zones.emplace_back().SetRect(0, 0, WholeImage, WholeImage);
    const auto isOther = [&call](const DeviceInterfaceData& device) {
        return device.type == DeviceType::PI && &device != &call.device;
    };
    if (std::ranges::count_if(ConfiguredDevices(), isOther) >= ZELK_PI_CAMERAS) {
        ServiceMessageText("Too many cameras!");
        return DEV_STATUS_EXCEPTION;
    }
    if (call.block.parameter == 0)
        ServiceMessageFormat(text::CopyCalibrationFiles, PICameraFolder());
    return GetChannelNames(call);
}

DriverAnswer PIDriver::GetChannelNames(const DriverCall& call)
{
    call.own.testFree = true;
    call.ChangeSettings().timeout = Timeout;
    return CameraDriver::GetChannelNames(call);
}

std::shared_ptr<PICamera> PIDriver::CameraOf(int index)
{
    const std::scoped_lock lock(m_mutex);
    const auto found = m_cameras.find(index);
    return found == m_cameras.end() ? nullptr : found->second;
}

std::optional<int> PIDriver::FreeSlot()
{
    const std::scoped_lock lock(m_mutex);
    for (int slot = 0; slot < ZELK_PI_CAMERAS; ++slot) {
        if (std::ranges::none_of(m_cameras, [slot](const auto& entry) { return entry.second->Slot() == slot; }))
            return slot;
    }
    return std::nullopt;
}

DriverAnswer PIDriver::Open(const DriverCall& call)
{
    const WaitCursor cursor;
    Close(call); // A measurement takes the camera over from a window.
    if (!IsPILibraryThere()) {
        ReportStartProblem(LoadResourceText(text::RuntimeLibrariesMissing));
        return DEV_STATUS_ERROR;
    }
    const std::optional<int> slot = FreeSlot();
    const std::shared_ptr<PICamera> camera = slot ? PICamera::Open(SettingsOf(call.own), *slot) : nullptr;
    if (!camera)
        return DEV_STATUS_ERROR;
    call.ChangeSettings().serial = camera->Serial();
    const std::scoped_lock lock(m_mutex);
    m_cameras[call.index] = camera;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PIDriver::Close(const DriverCall& call)
{
    std::unique_lock lock(m_mutex);
    const auto camera = m_cameras.extract(call.index);
    lock.unlock();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PIDriver::TestDevice(const DriverCall& call)
{
    if (CameraOf(call.index))
        return DEV_STATUS_CONTINUE;
    const WaitCursor cursor;
    const OpenedDevice opened(call.index);
    const std::shared_ptr<PICamera> camera = CameraOf(call.index);
    return camera && camera->Start(Timeout) && camera->AwaitImages() ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

std::unique_ptr<FrameSource> PIDriver::OpenSource(const DriverCall& call, CameraSettings& settings)
{
    const WaitCursor cursor;
    const std::shared_ptr<PICamera> camera = CameraOf(call.index);
    const std::optional<QSize> size = camera ? camera->Start(call.device.timeout) : std::nullopt;
    const bool isForWindow = settings.window != nullptr;
    if (!size || (!isForWindow && !camera->AwaitImages()))
        return nullptr;
    ThermoViewSettings& image = settings.image;
    image.SetImageSize(size->width(), size->height());
    image.ComputeZoneOverlaps();
    image.frameInterval = FrameInterval;
    image.displayFlags.Clear({ThermalDisplayFlag::HideColorBar, ThermalDisplayFlag::AutomaticScaling});
    image.displayFlags.Set(ThermalDisplayFlag::ScaleGiven);
    return std::make_unique<PIFrames>(camera, isForWindow);
}

std::vector<DeviceChannelInfo> PIDriver::ChannelsOf(const CameraSettings& settings) const
{
    std::vector<DeviceChannelInfo> channels = CameraFunctions::ChannelsOf(settings);
    for (const char* name : {"Chip", "Housing", "Flag"}) {
        channels.push_back(MakeChannelInfo(name, "°C"));
        channels.back().decimals = 1;
    }
    return channels;
}

void PIDriver::WriteValues(CameraSession& session, ScanRecord record) const
{
    CameraFunctions::WriteValues(session, record);
    const ZelkPITemperatures temperatures = static_cast<const PIFrames&>(session.Source()).Temperatures();
    int channel = session.Image().CountMeasuringZones();
    for (const float temperature : {temperatures.chip, temperatures.housing, temperatures.flag})
        SetScanValue(record, channel++, ValueStatus::Valid, temperature);
}

DriverAnswer PIDriver::OtherCommand(const DriverCall& call)
{
    return call.block.code == DEV_CMD_IR_SET_PROPERTY ? SetFocus(call) : CameraDriver::OtherCommand(call);
}

DriverAnswer PIDriver::SetFocus(const DriverCall& call)
{
    const std::shared_ptr<PICamera> camera = CameraOf(call.index);
    const std::optional<float> position = camera ? camera->Focus() : std::nullopt;
    if (!position)
        return DEV_STATUS_CONTINUE;
    const float target =
        std::clamp(std::round(MovedFocus(*position, call.block.parameter)), 0.0f, PIDeviceInfo::LastFocus);
    SettingsOf(call.own).focus = target;
    camera->MoveFocus(target);
    return DEV_STATUS_CONTINUE;
}
