#include "drivers/rms/rms_driver.h"

#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/rms/rms_logger.h"
#include "drivers/rms/rms_memory.h"
#include "drivers/rms/rms_poll.h"
#include "drivers/rms/rms_reports.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int LoggerPort = 502;
constexpr double ReopenGap = 0.5;
constexpr double GapDelay = 10;

bool IsGateway(const DriverCall& call)
{
    return call.device.type == DeviceType::RMSLOGR;
}

RMSPoll* PollOf(const DriverCall& call)
{
    return dynamic_cast<RMSPoll*>(call.device.driverRuntime.get());
}

/// What a gateway reports of its probes is known for the batteries alone; the other channels have no value.
DeviceStatus DeliverProbeBatteries(const DriverCall& call)
{
    if (call.device.pollStep == ScanDelivered)
        return DEV_STATUS_BUSY;
    call.own.pollStep = ScanDelivered;
    call.own.scanCount = 0;
    const ScanRecord record = GetScanRecord(call.own, 0);
    // The keep-alive exchange notices when the gateway is gone.
    if (record.empty() || (!IsNetDeviceConnected(call.index) && ReconnectDevice(call.index) != OpenResult::Ok))
        return DEV_STATUS_ERROR;
    call.own.requestTime = GetLocalTimeSeconds();
    SetScanTime(record, call.device.requestTime);
    for (int position = 0; const RMSChannel& channel : RMSDriver::SettingsOf(call.own).Channels(call.device.type)) {
        const std::optional<int> battery = channel.quantity == RMSBattery
                                               ? TheRMSReports().BatteryLevel(call.device.serial, channel.address)
                                               : std::nullopt;
        SetScanValue(record, position++, battery ? ValueStatus::Valid : ValueStatus::NoData,
                     static_cast<float>(battery.value_or(0)));
    }
    call.own.scanCount = 1;
    return DEV_STATUS_DONE;
}

} // namespace

RMSDriver::RMSDriver() : DriverWithSettings("RMS", {DeviceType::RMSLOGL, DeviceType::RMSLOGR})
{
    // It outlives the server, which uses it.
    TheRMSReports();
    EnableGapDownloads({.threadName = "RMSThread", .fetch = FetchRMSGap});
}

// Settings

void RMSDriver::FollowDevice(int index)
{
    TheRMSReports().FollowDevices(index);
    m_server.Start();
}

DriverAnswer RMSDriver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    DeviceSettings& device = call.ChangeSettings();
    device.channels = IsGateway(call) ? 0 : 1;
    device.secAddress = 1;
    device.address = LoggerPort;
    const DriverAnswer answer = DriverWithSettings::SetDefaults(call);
    FollowDevice(call.index);
    return answer;
}

DriverAnswer RMSDriver::FreeDeviceData(const DriverCall& call)
{
    TheRMSReports().FollowDevices(call.index, true);
    return DriverWithSettings::FreeDeviceData(call);
}

DriverAnswer RMSDriver::ReadLocalConfig(const DriverCall& call)
{
    if (call.device.inUse) {
        // What the logger fetches from the push server may be changed during a measurement.
        RMSDeviceSettings stored;
        LocalLinesReader reader(call.block.bytes);
        stored.Read(reader);
        RMSDeviceSettings& settings = SettingsOf(call.own);
        settings.sampleInterval = stored.sampleInterval;
        settings.onlineActive = stored.onlineActive;
    }
    const DriverAnswer answer = DriverWithSettings::ReadLocalConfig(call);
    FollowDevice(call.index);
    return answer;
}

DriverAnswer RMSDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = SettingsOf(call.own).ChannelNames(call.device.type).mid(0, call.device.channels);
    call.own.reopenGap = ReopenGap;
    FollowDevice(call.index);
    return DEV_STATUS_CONTINUE;
}

// A measurement

DriverAnswer RMSDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&] {
        const std::optional<RMSInformation> information = ReadRMSInformation(call.index);
        if (information) {
            call.ChangeSettings().serial = information->serialNumber;
            FollowDevice(call.index);
        }
        return information.has_value();
    });
}

DriverAnswer RMSDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    RMSDeviceSettings& settings = SettingsOf(call.own);
    if (!IsGateway(call)) {
        const OpenedDevice opened(call.index);
        const std::optional<RMSInformation> information = opened ? ReadRMSInformation(call.index) : std::nullopt;
        if (!information)
            return opened ? DEV_STATUS_ERROR : opened.FailureStatus();
        settings.quantities = information->quantities;
        settings.numberText = information->number;
        call.ChangeSettings().serial = information->serialNumber;
    }
    GetChannelNames(call);
    call.own.channelInfo.clear();
    for (const RMSChannel& channel : settings.Channels(call.device.type)) {
        call.own.channelInfo.push_back(MakeChannelInfo(channel.name, RMSQuantityUnit(channel.quantity)));
        call.own.channelInfo.back().decimals = channel.quantity == RMSBattery ? 0 : Decimals;
    }
    call.own.channelInfo.resize(std::max(call.device.channels, 0));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer RMSDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && PollOf(call))
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    call.own.requestBusy = 0;
    call.own.lastAccessTime = static_cast<std::int64_t>(GetLocalTimeSeconds());
    call.own.driverRuntime = std::make_unique<RMSPoll>(SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer RMSDriver::GetData(const DriverCall& call)
{
    if (IsGateway(call))
        return DeliverProbeBatteries(call);
    RMSPoll* const poll = PollOf(call);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer RMSDriver::KeepAlive(const DriverCall& call)
{
    if (RMSPoll* const poll = PollOf(call))
        poll->keepAlive.Step(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer RMSDriver::EndMeasurement(const DriverCall& call)
{
    call.own.requestBusy = 0;
    call.own.lastAccessTime = 0;
    return CloseAndFreeScanRecords(call);
}

// Requests

DriverAnswer RMSDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_DOWNLOAD:
        return DownloadRMSMemory(call, Gaps());
    case DEV_CMD_FILL_GAP: {
        // A gateway has no memory of the probes' channels.
        if (IsGateway(call))
            return NotHandled;
        const double interval = SettingsOf(call.own).sampleInterval;
        Gaps().Queue(call.index, {call.block.rangeStart - interval, call.block.rangeEnd + interval},
                     call.block.parameter == 0 ? GapDelay : 0);
        return DEV_STATUS_CONTINUE;
    }
    case DEV_CMD_MEMORY_IMPORT:
        call.block.parameter = 1;
        call.block.secondParameter = 0;
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_SHUTDOWN:
        m_server.Stop();
        return NotHandled;
    default:
        return NotHandled;
    }
}
