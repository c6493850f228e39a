#include "drivers/flir/flir_driver.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/start_messages.h"
#include "drivers/kit/texts.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr double ReopenSeconds = 2;
constexpr double DefaultTimeout = 5;
constexpr int TestMilliseconds = 2000;
constexpr double SlowFrameInterval = 0.2;

/// Opening one of these cameras disturbs the images of the others.
class QuietNeighbours {
public:
    explicit QuietNeighbours(int index)
    {
        constexpr DeviceType Disturbed[] = {DeviceType::A20, DeviceType::A320, DeviceType::SC640};
        for (int other = 0; other < DeviceCount(); ++other) {
            if (other == index || !GetDevice(other).inUse || std::ranges::count(Disturbed, GetDevice(other).type) == 0)
                continue;
            Connected<DeviceMeasurementHooks>().SuspendOnline(other);
            m_suspended.push_back(other);
        }
    }
    QuietNeighbours(const QuietNeighbours&) = delete;
    QuietNeighbours& operator=(const QuietNeighbours&) = delete;
    ~QuietNeighbours()
    {
        for (const int other : m_suspended)
            Connected<DeviceMeasurementHooks>().ResumeDevice(other);
    }

private:
    std::vector<int> m_suspended;
};

/// The colours span the measuring range.
void ApplyRange(ThermoViewSettings& image)
{
    constexpr float Steps = ThermalCalibration::TableSize;
    image.calibrationBase = image.rangeMin;
    image.calibrationStep = (image.rangeMax - image.rangeMin + Steps - 1) / Steps;
    for (std::size_t entry = 0; entry < image.calibrationTable.size(); ++entry) {
        const float value = static_cast<float>(entry) * image.calibrationStep + image.calibrationBase;
        image.calibrationTable[entry] = static_cast<std::uint16_t>(TruncateToInt(value));
    }
    image.scaleMin = image.rangeMin;
    image.scaleMax = image.rangeMax;
    image.displayFlags.Clear(
        {ThermalDisplayFlag::HideColorBar, ThermalDisplayFlag::ScaleGiven, ThermalDisplayFlag::AutomaticScaling});
    image.hasRows = true;
}

bool IsUsable(const FlirCameraSettings& settings)
{
    if (settings.IsGigE() || IsFlirLibraryThere())
        return true;
    ReportStartProblem(LoadResourceText(text::RuntimeLibrariesMissing));
    return false;
}

} // namespace

FlirDriver::FlirDriver()
    : CameraDriver("Flir", {DeviceType::A20, DeviceType::A40, DeviceType::A320, DeviceType::A325, DeviceType::SC640})
{
}

DriverAnswer FlirDriver::SetDefaults(const DriverCall& call)
{
    CameraDriver::SetDefaults(call);
    FlirSettings& settings = SettingsOf(call.own);
    settings.SetDefaults(call.device.type);
    if (!IsUsable(settings)) {
        FreeDeviceData(call);
        return DEV_STATUS_ERROR;
    }
    call.ChangeSettings().interfaceType = InterfaceType::ETHERNET;
    call.ChangeSettings().channels = 1;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer FlirDriver::GetChannelNames(const DriverCall& call)
{
    FlirSettings& settings = SettingsOf(call.own);
    settings.SetModel(call.device.type);
    settings.TellAddress(call.ChangeSettings());
    call.own.reopenGap = ReopenSeconds;
    call.own.testFree = true;
    call.ChangeSettings().timeout = DefaultTimeout;
    return CameraDriver::GetChannelNames(call);
}

DriverAnswer FlirDriver::GetDeviceInfo(const DriverCall& call)
{
    if (!call.device.deviceInfoRead) {
        const OpenedDevice opened(call.index);
        const std::shared_ptr<FlirThread> camera = CameraOf(call.index);
        if (!opened || !camera)
            return DEV_STATUS_ERROR;
        if (const QString serial = camera->ReadSerial(); !serial.isEmpty())
            call.ChangeSettings().serial = serial;
    }
    return CameraDriver::GetDeviceInfo(call);
}

std::shared_ptr<FlirThread> FlirDriver::CameraOf(int index)
{
    const std::scoped_lock lock(m_mutex);
    const auto found = m_cameras.find(index);
    return found == m_cameras.end() ? nullptr : found->second;
}

DriverAnswer FlirDriver::Open(const DriverCall& call)
{
    FlirSettings& settings = SettingsOf(call.own);
    settings.SetModel(call.device.type);
    if (!IsUsable(settings))
        return DEV_STATUS_ERROR;
    Close(call);
    const WaitCursor cursor;
    std::unique_ptr<FlirCamera> camera = settings.IsGigE()
                                             ? MakeGigECamera(settings)
                                             : MakeControlledCamera(settings, settings.image.rangeIndex,
                                                                    call.device.timeout, settings.window != nullptr);
    // Without a ping, the attempts to find one that is gone would disturb the others.
    const bool comesBack =
        settings.connectionKind == FlirConnection::Ethernet || GetDeviceFamily(call.device.type) == DeviceType::A320;
    const auto afterLoss = comesBack ? FlirThread::AfterLoss::Reconnect : FlirThread::AfterLoss::StayClosed;
    const auto thread = std::make_shared<FlirThread>(std::move(camera), afterLoss);
    if (!thread->Connect())
        return DEV_STATUS_ERROR;
    const std::scoped_lock lock(m_mutex);
    m_cameras[call.index] = thread;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer FlirDriver::Close(const DriverCall& call)
{
    std::unique_lock lock(m_mutex);
    const auto camera = m_cameras.extract(call.index);
    lock.unlock();
    if (camera)
        camera.mapped()->Disconnect();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer FlirDriver::TestDevice(const DriverCall& call)
{
    if (!IsUsable(SettingsOf(call.own)))
        return DEV_STATUS_REFUSED;
    const OpenedDevice opened(call.index);
    const std::shared_ptr<FlirThread> camera = CameraOf(call.index);
    if (!opened || !camera || camera->IsLost())
        return DEV_STATUS_ERROR;
    // The control is still busy with the connection.
    if (!SettingsOf(call.own).IsGigE() && !call.device.inUse)
        SleepMilliseconds(TestMilliseconds);
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<FrameSource> FlirDriver::OpenSource(const DriverCall& call, CameraSettings& settings)
{
    const std::shared_ptr<FlirThread> camera = CameraOf(call.index);
    std::unique_ptr<FrameSource> images = camera ? camera->StartImages(settings.image) : nullptr;
    if (!images)
        return nullptr;
    ApplyRange(settings.image);
    if (call.device.type == DeviceType::A320 || SettingsOf(call.own).connectionKind == FlirConnection::File)
        settings.image.frameInterval = SlowFrameInterval;
    return images;
}

DriverAnswer FlirDriver::PrepareMeasurement(const DriverCall& call)
{
    const QuietNeighbours neighbours(call.index);
    return CameraDriver::PrepareMeasurement(call);
}

DriverAnswer FlirDriver::GetData(const DriverCall& call)
{
    const std::shared_ptr<FlirThread> camera = CameraOf(call.index);
    const bool wasLost = camera && camera->IsLost();
    const DriverAnswer answer = CameraDriver::GetData(call);
    if (!camera)
        return answer;
    if (answer == DEV_STATUS_ERROR && !wasLost)
        camera->GiveUp();
    GetDevice(call.index).openState = camera->IsLost() ? OpenState::Blocked : OpenState::Open;
    return answer;
}

DriverAnswer FlirDriver::GetWindowFrame(const DriverCall& call)
{
    const std::shared_ptr<FlirThread> camera = CameraOf(call.index);
    const bool wasLost = camera && camera->IsLost();
    const DriverAnswer answer = CameraDriver::OtherCommand(call);
    if (answer == DEV_STATUS_ERROR && camera && !wasLost && SettingsOf(call.own).IsGigE())
        camera->GiveUp();
    return answer;
}

DriverAnswer FlirDriver::OtherCommand(const DriverCall& call)
{
    const std::shared_ptr<FlirThread> camera = CameraOf(call.index);
    switch (call.block.code) {
    case DEV_CMD_IR_GET_FRAME:
        return GetWindowFrame(call);
    case DEV_CMD_IR_SET_PROPERTY:
        if (camera)
            camera->MoveFocus(static_cast<FlirFocus>(std::clamp(call.block.parameter, 0, 2)));
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_IR_RECONNECT:
        if (camera)
            camera->ReconnectNow();
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_RECONNECT:
        // The camera's thread sees to it.
        return static_cast<DeviceStatus>(camera && !camera->IsLost() ? OpenResult::Ok : OpenResult::NotPossible);
    default:
        return CameraDriver::OtherCommand(call);
    }
}
