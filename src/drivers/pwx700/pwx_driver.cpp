#include "drivers/pwx700/pwx_driver.h"

#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/texts.h"
#include "drivers/pwx700/pwx_download.h"
#include "drivers/pwx700/pwx_link.h"
#include "drivers/pwx700/pwx_poll.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int DefaultPort = 502;
constexpr int GapRepeats = 50;
constexpr double LongestPiece = 86400;
constexpr double GapMargin = 60;
constexpr double GapDelay = 5;
constexpr double ExtraDelayAtStart = 10;

PWXPoll* PollOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<PWXPoll*>(device.driverRuntime.get());
}

} // namespace

PWXDriver::PWXDriver() : PolledDriver("PWXDriver", {DeviceType::PWX700})
{
    EnableGapDownloads(
        {.threadName = "PWXThread", .fetch = FetchPWXGap, .repeats = GapRepeats, .longestPiece = LongestPiece});
}

// Settings

DriverAnswer PWXDriver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    DeviceSettings& device = call.ChangeSettings();
    device.channels = 0;
    device.secAddress = 1;
    device.address = DefaultPort;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer PWXDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = SettingsOf(call.own).ChannelNames();
    call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    return DEV_STATUS_CONTINUE;
}

// The connection

DriverAnswer PWXDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&call] {
        const PWXLink link(call.index, SettingsOf(call.own).login);
        const QString answer = link.Ask("TESTLOGIN");
        if (answer == "pwderr")
            SetLastDeviceError(LoadResourceText(text::InvalidDeviceLogin));
        const std::optional<PWXConfig> layout = answer == "ok" ? link.ReadLoggerInfo() : std::nullopt;
        if (layout)
            call.ChangeSettings().serial = layout->serial;
        return layout.has_value();
    });
}

// A measurement

DriverAnswer PWXDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const PWXConfig& settings = SettingsOf(call.own);
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    const std::optional<PWXConfig> layout = PWXLink(call.index, settings.login).ReadLoggerInfo();
    if (!layout)
        return DEV_STATUS_ERROR;
    if (PWXCompareConfig(settings, *layout, true) != PWXDifference::None)
        return DEV_STATUS_CONFIG_DIFFERS;
    call.own.channelInfo.clear();
    const QStringList names = settings.ChannelNames();
    // These are the same channels, but somebody may have given them other units.
    for (const PWXChannelInfo& channel : layout->Channels()) {
        DeviceChannelInfo info = MakeChannelInfo(names.at(std::ssize(call.device.channelInfo)), channel.unit);
        info.decimals = channel.decimals;
        call.own.channelInfo.push_back(std::move(info));
    }
    call.ChangeSettings().channels = static_cast<int>(call.device.channelInfo.size());
    call.ChangeSettings().serial = layout->serial;
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<SteppedPoll> PWXDriver::StartPoll(const DriverCall& call)
{
    call.own.requestBusy = 0;
    call.own.lastAccessTime = static_cast<std::int64_t>(GetLocalTimeSeconds());
    return std::make_unique<PWXPoll>(SettingsOf(call.own));
}

DriverAnswer PWXDriver::KeepAlive(const DriverCall& call)
{
    if (PWXPoll* const poll = PollOf(call.device))
        poll->keepAlive.Step(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PWXDriver::EndMeasurement(const DriverCall& call)
{
    call.own.requestBusy = 0;
    call.own.lastAccessTime = 0;
    return CloseAndFreeScanRecords(call);
}

// Requests

DriverAnswer PWXDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_DOWNLOAD:
        return DownloadFromPWX(call, SettingsOf(call.own), Gaps());
    case DEV_CMD_SETUP_ITEMS:
        call.own.setupItems.clear();
        for (const PWXChannelInfo& channel : SettingsOf(call.own).Channels())
            call.own.setupItems += channel.ShownName();
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_FILL_GAP:
        Gaps().Queue(call.index, {call.block.rangeStart - GapMargin, call.block.rangeEnd + GapMargin},
                     GapDelay + (call.block.parameter == 0 ? ExtraDelayAtStart : 0));
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_MEMORY_IMPORT:
        call.block.parameter = 1;
        call.block.secondParameter = 0;
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
