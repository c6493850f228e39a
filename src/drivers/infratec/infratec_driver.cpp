#include "drivers/infratec/infratec_driver.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/strings/identifiers.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/infratec/infratec_sources.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/thermal/texts.h"
#include "engine/devices/table/device_types.h"

#include <QUuid>

namespace {

constexpr double FrameInterval = 0.5;
constexpr double SimulatorInterval = 0.1;

/// Starts the source, which may need several attempts.
bool StartSource(int source, const InfraTecSettings& settings)
{
    constexpr int Attempts = 5;
    return source >= 0 && InfraTecInitSource(source, settings.IsSimulator() ? 1 : Attempts);
}

std::optional<QSize> AskImageSize(int source, const InfraTecSettings& settings)
{
    const WaitCursor cursor;
    if (!StartSource(source, settings))
        return std::nullopt;
    const std::optional<QSize> size = InfraTecQueryImageSize(source);
    InfraTecCloseSource(source);
    return size;
}

} // namespace

InfraTecDriver::InfraTecDriver()
    : CameraDriver("InfraTec", {DeviceType::VARIOCAM, DeviceType::VARIOSCAN, DeviceType::VARIOTHERM})
{
}

DriverAnswer InfraTecDriver::SetDefaults(const DriverCall& call)
{
    CameraDriver::SetDefaults(call);
    call.ChangeSettings().interfaceType = InterfaceType::INTERN;
    call.ChangeSettings().channels = 1;
    call.ChangeSettings().serial = FormatGuid(QUuid::createUuid());
    // A copy gets the camera of its model.
    if (call.block.parameter != 0)
        return DEV_STATUS_CONTINUE;

    const QStringList sources = InfraTecGetSources();
    const int source = sources.isEmpty() ? -1 : RunSelectionWindow(sources, text::SelectDevice);
    InfraTecSettings& settings = SettingsOf(call.own);
    settings.sourceName = sources.value(source);
    const std::optional<QSize> size = source < 0 ? std::nullopt : AskImageSize(source, settings);
    if (size) {
        settings.image.SetImageSize(size->width(), size->height());
        AddWholeImageZone(settings.image);
        return DEV_STATUS_CONTINUE;
    }
    if (sources.isEmpty() || source >= 0)
        ServiceMessage(text::NoCameraFound);
    FreeDeviceData(call);
    return DEV_STATUS_ERROR;
}

DriverAnswer InfraTecDriver::GetChannelNames(const DriverCall& call)
{
    call.own.testFree = true;
    return CameraDriver::GetChannelNames(call);
}

DriverAnswer InfraTecDriver::Open(const DriverCall& call)
{
    const WaitCursor cursor;
    Close(call); // A measurement takes the camera over from a window.
    InfraTecSettings& settings = SettingsOf(call.own);
    const int source = static_cast<int>(InfraTecGetSources().indexOf(settings.sourceName));
    if (!StartSource(source, settings))
        return DEV_STATUS_ERROR;
    settings.source = source;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer InfraTecDriver::Close(const DriverCall& call)
{
    if (const int source = std::exchange(SettingsOf(call.own).source, -1); source >= 0)
        InfraTecCloseSource(source);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer InfraTecDriver::TestDevice(const DriverCall& call)
{
    // The end of the test would close it under the window that shows it.
    if (SettingsOf(call.own).source >= 0)
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    return opened ? DEV_STATUS_CONTINUE : opened.FailureStatus();
}

DriverAnswer InfraTecDriver::OtherCommand(const DriverCall& call)
{
    if (call.block.code != DEV_CMD_SHUTDOWN)
        return CameraDriver::OtherCommand(call);
    InfraTecShutdown();
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<FrameSource> InfraTecDriver::OpenSource(const DriverCall& call, CameraSettings& settings)
{
    const InfraTecSettings& own = SettingsOf(call.own);
    ThermoViewSettings& image = settings.image;
    image.displayFlags.Clear(
        {ThermalDisplayFlag::HideColorBar, ThermalDisplayFlag::ScaleGiven, ThermalDisplayFlag::AutomaticScaling});
    image.scaleMin = image.rangeMin;
    image.scaleMax = image.rangeMax;
    image.frameInterval = own.IsSimulator() ? SimulatorInterval : FrameInterval;

    // The first images of a camera that has just started are of no use.
    constexpr int Warmups = 3;
    constexpr int WarmupMilliseconds = 500;
    const WaitCursor cursor;
    for (int warmup = 0; warmup < Warmups; ++warmup) {
        if (const std::optional<QSize> size = InfraTecQueryImageSize(own.source))
            ResizeImage(image, size->width(), size->height());
        SleepMilliseconds(WarmupMilliseconds);
    }
    return MakeInfraTecFrames(own.source, image.FrameSize());
}
