#include "drivers/watch32/watch32_driver.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/watch32/watch32_download.h"
#include "drivers/watch32/watch32_station.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"

namespace {

constexpr int StationPort = 8880;
constexpr int ValuesTraceCategory = 140;
constexpr int LongestLine = 200;
constexpr int SpareLines = 5;
constexpr double PortWaitSeconds = 5;
constexpr double RecoveryPause = 2;

class Watch32Poll : public SteppedPoll {
public:
    explicit Watch32Poll(const Watch32Settings& settings)
        : SteppedPoll({.recoveryPause = RecoveryPause, .recoveryChecksSetup = true, .asksForSetup = true}),
          m_channels(settings.channels)
    {
    }

private:
    bool Recover(const DriverCall& call, std::stop_token) override
    {
        return AskForSetup(call, 0) == SetupAnswer::Complete;
    }

    SetupAnswer AskForSetup(const DriverCall& call, int) override
    {
        const std::optional<Watch32Settings> station = AskWatch32Configuration(call.index);
        if (!station)
            return SetupAnswer::None;
        KeepsSetup(call, Watch32Driver::SettingsOf(call.own).HasSameUnits(station->channels));
        return SetupAnswer::Complete;
    }

    Request MakeRequest(const DriverCall&, int) override
    {
        return {.bytes = "D\n", .longestReply = (static_cast<int>(m_channels.size()) + SpareLines) * LongestLine};
    }

    Reply TakeReply(const DriverCall&, int, QByteArrayView received, ScanRecord record) override
    {
        const qsizetype end = received.indexOf(Watch32ReplyEnd);
        if (end < 0)
            return Reply::Incomplete;
        const QByteArrayView text = received.first(end);
        if (IsTraceCategoryOn(ValuesTraceCategory))
            TraceCategory(ValuesTraceCategory, FromCodePage(text), "Watch32 GetData");
        for (int channel = 0; channel < std::ssize(m_channels); ++channel) {
            const DeviceScanValue value = FindWatch32Value(text, m_channels[channel]);
            SetScanValue(record, channel, value.status, value.value);
        }
        return Reply::TakenLast;
    }

    const std::vector<Watch32ChannelInfo> m_channels;
};

Watch32Poll* PollOf(const DriverCall& call)
{
    return dynamic_cast<Watch32Poll*>(call.device.driverRuntime.get());
}

} // namespace

DriverAnswer Watch32Driver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    call.ChangeSettings().channels = 0;
    call.ChangeSettings().address = StationPort;
    SetDevicePortMode(call.index, Watch32ReplyEnd);
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer Watch32Driver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    DriverWithSettings::CopySettings(call, target);
    SettingsOf(target).serial.clear();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer Watch32Driver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = SettingsOf(call.own).ChannelNames();
    call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    SetDevicePortMode(call.index, Watch32ReplyEnd);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer Watch32Driver::Login(const DriverCall& call)
{
    return LogInToWatch32(call, SettingsOf(call.own));
}

DriverAnswer Watch32Driver::TestDevice(const DriverCall& call)
{
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    LogOutOfWatch32(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer Watch32Driver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    if (!CheckDeviceCommunication(call.index, call.block.quiet ? TestReport::Never : TestReport::OnFailure))
        return DEV_STATUS_ERROR;
    const std::optional<Watch32Settings> station = ReadWatch32Configuration(call.index);
    if (!station)
        return DEV_STATUS_ERROR;
    Watch32Settings& settings = SettingsOf(call.own);
    if (!settings.HasSameNames(station->channels))
        return DEV_STATUS_CONFIG_DIFFERS;
    settings.UpdateChannels(station->channels);
    settings.serial = station->serial;
    call.ChangeSettings().serial = station->serial;
    call.own.channelInfo.clear();
    const QStringList names = settings.ChannelNames();
    for (const Watch32ChannelInfo& channel : settings.channels) {
        call.own.channelInfo.push_back(MakeChannelInfo(names.at(std::ssize(call.device.channelInfo)), channel.unit));
        call.own.channelInfo.back().decimals = channel.name.startsWith("DI") ? 0 : channel.decimals;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer Watch32Driver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && PollOf(call))
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    call.own.driverRuntime = std::make_unique<Watch32Poll>(SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer Watch32Driver::GetData(const DriverCall& call)
{
    Watch32Poll* const poll = PollOf(call);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer Watch32Driver::EndMeasurement(const DriverCall& call)
{
    if (call.device.openState == OpenState::Open && IsNetDeviceConnected(call.index) &&
        SelectDevice(call.index, PortWaitSeconds) == OpenResult::Ok)
        SayGoodbyeToWatch32(call.index);
    return CloseAndFreeScanRecords(call);
}

DriverAnswer Watch32Driver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_DOWNLOAD:
        return DownloadWatch32Memory(call);
    case DEV_CMD_MEMORY_IMPORT:
        call.block.parameter = 1;
        call.block.secondParameter = call.device.inUse;
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
