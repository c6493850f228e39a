#include "drivers/pms/pms_driver.h"

#include "common/log/log.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/pms/pms_download.h"
#include "drivers/pms/pms_poll.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"

namespace {

constexpr int ModbusPort = 502;
constexpr int DefaultUnit = 1;
constexpr double PortWaitSeconds = 5;
constexpr int FlowChannel = 5;
constexpr int VolumeChannel = 6;

PMSPoll* PollOf(const DriverCall& call)
{
    return dynamic_cast<PMSPoll*>(call.device.driverRuntime.get());
}

void StopInstrument(const DriverCall& call)
{
    if (call.device.openState == OpenState::Closed && call.device.autoRun.openOnDemand != 0)
        OpenDevice(call.index, OpenForMeasurement);
    if (call.device.openState != OpenState::Open || !IsNetDeviceConnected(call.index) ||
        SelectDevice(call.index, PortWaitSeconds) != OpenResult::Ok)
        return;
    if (!WritePMSCoil(call.index, PMSCoil::Run, false))
        WriteLogLine(call.device.name + ": the instrument could not be stopped");
    DeselectDevice(call.index);
}

} // namespace

DriverAnswer PMSDriver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    DeviceSettings& device = call.ChangeSettings();
    device.channels = PMSDeviceInfo().ChannelCount();
    device.secAddress = DefaultUnit;
    device.address = ModbusPort;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer PMSDriver::GetChannelNames(const DriverCall& call)
{
    const PMSDeviceInfo& settings = SettingsOf(call.own);
    call.own.channelNames = MakePMSChannelNames(settings.particleChannels);
    call.ChangeSettings().channels = settings.ChannelCount();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PMSDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&call] {
        return ModbusReadRegisters(call.index, 0, 1, ModbusFunction::ReadInputRegisters, 1).has_value();
    });
}

DriverAnswer PMSDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.inUse)
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    const std::optional<PMSIdentity> identity = opened ? ReadPMSIdentity(call.index) : std::nullopt;
    if (!identity)
        return opened ? DEV_STATUS_ERROR : opened.FailureStatus();
    PMSDeviceInfo& settings = SettingsOf(call.own);
    settings.instrumentChannels = identity->channels;
    call.ChangeSettings().serial = identity->text;
    call.own.deviceScanInterval = settings.sampleRate;
    call.own.channelInfo.clear();
    for (const QString& name : MakePMSChannelNames(settings.particleChannels)) {
        const int channel = static_cast<int>(call.device.channelInfo.size());
        const bool isDelivered = channel < PMSFixedChannels + identity->channels;
        DeviceChannelInfo info = MakeChannelInfo(name, isDelivered ? "" : "SKIP");
        info.decimals = channel == FlowChannel || channel == VolumeChannel ? 1 : 0;
        call.own.channelInfo.push_back(info);
    }
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<SteppedPoll> PMSDriver::StartPoll(const DriverCall& call)
{
    const PMSDeviceInfo& settings = SettingsOf(call.own);
    if (SelectDevice(call.index, PortWaitSeconds) == OpenResult::Ok) {
        SetClockAtStart(call, SetPMSClock);
        if (!PreparePMSInstrument(call.index, settings))
            WriteLogLine(call.device.name + ": the instrument has not taken its settings");
        DeselectDevice(call.index);
    }
    return std::make_unique<PMSPoll>(call.index, settings);
}

DriverAnswer PMSDriver::EndMeasurement(const DriverCall& call)
{
    if (SettingsOf(call.own).automaticStart)
        StopInstrument(call);
    return CloseAndFreeScanRecords(call);
}

DriverAnswer PMSDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_DOWNLOAD:
        return DownloadPMSMemory(call);
    case DEV_CMD_SET_CLOCK:
        return SetClockWhenDue(call, SetPMSClock);
    case DEV_CMD_RETRIES_EXHAUSTED:
        if (PMSPoll* const poll = PollOf(call))
            poll->RequestRecovery();
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
