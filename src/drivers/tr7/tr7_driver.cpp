#include "drivers/tr7/tr7_driver.h"

#include "drivers/kit/device_channels.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/opened_device.h"
#include "drivers/tr7/tr7_memory.h"
#include "drivers/tr7/tr7_poll.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"

namespace {

constexpr int LoggerPort = 57172;
constexpr double DefaultTimeout = 1;
constexpr int DefaultRetries = 5;
constexpr double ReopenGap = 0.05;
constexpr float LongestSuspensionWait = 2;
constexpr int GapRepeats = 20;
constexpr double GapDelay = 10;

TR7Poll* PollOf(const DriverCall& call)
{
    return dynamic_cast<TR7Poll*>(call.device.driverRuntime.get());
}

/// A restart empties the memory.
bool MustKeepRecording(int index, int interval)
{
    if (!IsDeviceMemoryAwaited(index))
        return false;
    const std::optional<TR7Information> information = ReadTR7Information(index);
    return information && information->started && information->interval == interval;
}

} // namespace

TR7Driver::TR7Driver() : DriverWithSettings("TR7", {DeviceType::TR7})
{
    EnableGapDownloads({.threadName = "TR7Thread", .fetch = FetchTR7Gap, .repeats = GapRepeats});
}

DriverAnswer TR7Driver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    DeviceSettings& device = call.ChangeSettings();
    device.channels = TR7DeviceInfo().ChannelCount();
    device.address = LoggerPort;
    device.timeout = DefaultTimeout;
    device.retries = DefaultRetries;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer TR7Driver::GetChannelNames(const DriverCall& call)
{
    const TR7DeviceInfo& settings = SettingsOf(call.own);
    call.own.channelNames = settings.ChannelNames();
    call.ChangeSettings().channels = settings.ChannelCount();
    call.own.reopenGap = ReopenGap;
    call.own.busyWaitTimeout = LongestSuspensionWait;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TR7Driver::TestDevice(const DriverCall& call)
{
    const OpenedDevice opened(call.index);
    if (opened && ProbeTR7(call.index))
        return DEV_STATUS_CONTINUE;
    if (opened.FailureStatus() != DEV_STATUS_REFUSED)
        SetLastDeviceError(LoadResourceText(text::TimeoutError));
    return opened.FailureStatus();
}

DriverAnswer TR7Driver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    if (!CheckDeviceCommunication(call.index, call.block.quiet ? TestReport::Never : TestReport::OnFailure))
        return DEV_STATUS_ERROR;
    const std::optional<TR7Information> information = ReadTR7Information(call.index);
    if (!information)
        return DEV_STATUS_ERROR;
    TR7DeviceInfo& settings = SettingsOf(call.own);
    if (!settings.HasSameChannels(information->channels))
        return DEV_STATUS_CONFIG_DIFFERS;
    call.ChangeSettings().serial = information->serialNumber;
    settings.interval = std::max(information->interval, 1);
    call.own.channelInfo.clear();
    for (const QString& name : settings.ChannelNames()) {
        const std::size_t channel = call.device.channelInfo.size();
        const bool isSerial = channel == settings.channels.size();
        call.own.channelInfo.push_back(
            MakeChannelInfo(name, isSerial ? QString() : TR7KindUnit(settings.channels[channel].kind)));
        call.own.channelInfo.back().decimals = isSerial ? 0 : 1;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TR7Driver::PrepareMeasurement(const DriverCall& call)
{
    if (PollOf(call))
        return DEV_STATUS_CONTINUE;
    const TR7DeviceInfo& settings = SettingsOf(call.own);
    // A logger that doesn't answer now may do so at the first scan.
    if (!MustKeepRecording(call.index, settings.interval) &&
        StartTR7Recording(call.index, settings.interval) == TR7Start::Refused)
        return DEV_STATUS_ERROR;
    MakeScanRecords(call);
    call.own.driverRuntime = std::make_unique<TR7Poll>(settings);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer TR7Driver::GetData(const DriverCall& call)
{
    TR7Poll* const poll = PollOf(call);
    return poll ? poll->GetData(call) : DEV_STATUS_ERROR;
}

DriverAnswer TR7Driver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer TR7Driver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_DOWNLOAD:
        return DownloadTR7Memory(call, Gaps());
    case DEV_CMD_FILL_GAP: {
        const double interval = SettingsOf(call.own).interval;
        const double end = call.block.rangeEnd == 0 ? 0 : call.block.rangeEnd + interval;
        Gaps().Queue(call.index, {call.block.rangeStart - interval, end}, call.block.parameter == 0 ? GapDelay : 0);
        return DEV_STATUS_CONTINUE;
    }
    case DEV_CMD_RETRIES_EXHAUSTED:
        if (TR7Poll* const poll = PollOf(call))
            poll->NoteConnectionLost();
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
