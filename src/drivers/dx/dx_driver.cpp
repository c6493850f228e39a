#include "drivers/dx/dx_driver.h"

#include "drivers/dx/dx_alarm_levels.h"
#include "drivers/dx/dx_batch_texts.h"
#include "drivers/dx/dx_clock.h"
#include "drivers/dx/dx_identification.h"
#include "drivers/dx/dx_link.h"
#include "drivers/dx/dx_outputs.h"
#include "drivers/dx/dx_poll.h"
#include "drivers/dx/dx_setup.h"
#include "drivers/kit/device_channels.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr int DefaultChannels = 10;
constexpr double ReopenGap = 0.2;
constexpr double SelectWaitSeconds = 30;

/// Outputs can be written without a measurement, so the first use makes one.
DXPoll& PollOf(const DriverCall& call)
{
    if (!dynamic_cast<DXPoll*>(call.device.driverRuntime.get()))
        call.own.driverRuntime = std::make_unique<DXPoll>();
    return static_cast<DXPoll&>(*call.device.driverRuntime);
}

} // namespace

DriverAnswer DXDriver::SetDefaults(const DriverCall& call)
{
    call.own.driverSettings = std::make_unique<DXSettingsInfo>(call.device.type);
    call.ChangeSettings().channels = DefaultChannels;
    PresetDeviceNetworkAddress(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DXDriver::ReadLocalConfig(const DriverCall& call)
{
    auto settings = std::make_unique<DXSettingsInfo>(call.device.type);
    LocalLinesReader lines(call.block.bytes);
    settings->Read(lines);
    // A running measurement keeps the settings with which it was prepared, but for those that the user may change.
    if (call.device.inUse) {
        SettingsOf(call.own).options = settings->options;
        return DEV_STATUS_CONTINUE;
    }
    settings->analogCount = call.device.channels;
    call.own.driverSettings = std::move(settings);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DXDriver::GetChannelNames(const DriverCall& call)
{
    if (!call.device.driverSettings)
        call.own.driverSettings = std::make_unique<DXSettingsInfo>(call.device.type);
    if (!call.device.inUse)
        SettingsOf(call.own).analogCount = std::max(call.device.channels, 0);
    call.own.channelNames = MakeDXChannelNames(SettingsOf(call.own));
    call.own.reopenGap = ReopenGap;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DXDriver::Login(const DriverCall& call)
{
    return DXLogin(call);
}

DriverAnswer DXDriver::TestDevice(const DriverCall& call)
{
    return DXTestDevice(call);
}

DriverAnswer DXDriver::GetDeviceInfo(const DriverCall& call)
{
    return call.device.deviceInfoRead ? DEV_STATUS_CONTINUE : DXGetDeviceInfo(call);
}

DriverAnswer DXDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    const DXSettingsInfo& settings = SettingsOf(call.own);
    if (OpenWithScanRecords(call, {DXPoll::MostScans, true, settings.EntryCount()}) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    if (SelectDevice(call.index, SelectWaitSeconds) != OpenResult::Ok) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    SetClockAtStart(call, DXSetClock);
    auto poll = std::make_unique<DXPoll>();
    poll->DXReadScanInterval(call.index);
    DeselectDevice(call.index);
    if (call.device.channelInfo.empty())
        call.own.channelInfo = MakeDXChannelTable(settings);
    call.own.driverRuntime = std::move(poll);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DXDriver::GetData(const DriverCall& call)
{
    return PollOf(call).Step(call);
}

DriverAnswer DXDriver::EndMeasurement(const DriverCall& call)
{
    CloseAndFreeScanRecords(call);
    RestartDXRecording(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DXDriver::ListDigitalOutputs(const DriverCall& call)
{
    return DXGetDigitalOutputNames(call);
}

DriverAnswer DXDriver::ListAnalogOutputs(const DriverCall& call)
{
    return DXGetAnalogOutputNames(call);
}

OutputProgress DXDriver::StepOutputs(const DriverCall& call, DeviceOutputInfo& job)
{
    return PollOf(call).outputs.Step(call, job);
}

DriverAnswer DXDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return ReceiveDXSetup(call);
    case DEV_CMD_SETUP_RESTORE:
        return DXRestoreSetup(call);
    case DEV_CMD_SETUP_EDIT:
        return DXEditSetup(call);
    case DEV_CMD_SETUP_ITEMS:
        return DXGetSetupItems(call);
    case DEV_CMD_SET_RECORDING:
        return DXSetRecording(call);
    case DEV_CMD_SET_BATCH_TEXT:
        return DXSendBatchTexts(call);
    case DEV_CMD_SEND_PROJECT_TEXT:
        return DXSendProjectText(call);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return DXAlarmLevels().SendAlarmLevels(call);
    case DEV_CMD_SET_CLOCK:
        return SetClockWhenDue(call, DXSetClock);
    case DEV_CMD_ALARM_ACK:
        return DXAcknowledgeAlarms(call);
    case DEV_CMD_USER_COMMAND:
        return DXUserCommand(call);
    default:
        return NotHandled;
    }
}
