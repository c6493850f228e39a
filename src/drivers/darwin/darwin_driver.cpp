#include "drivers/darwin/darwin_driver.h"

#include "drivers/darwin/darwin_alarm_levels.h"
#include "drivers/darwin/darwin_link.h"
#include "drivers/darwin/darwin_memory.h"
#include "drivers/darwin/darwin_outputs.h"
#include "drivers/darwin/darwin_poll.h"
#include "drivers/darwin/darwin_setup.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/recorder/channel_list.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "engine/devices/connection/device_connection.h"

namespace {

constexpr double SelectWaitSeconds = 5;

/// Outputs can be written without a measurement, so the first use makes one.
DarwinPoll& PollOf(const DriverCall& call)
{
    if (!dynamic_cast<DarwinPoll*>(call.device.driverRuntime.get()))
        call.own.driverRuntime = std::make_unique<DarwinPoll>();
    return static_cast<DarwinPoll&>(*call.device.driverRuntime);
}

} // namespace

DriverAnswer DarwinDriver::SetDefaults(const DriverCall& call)
{
    auto system = std::make_unique<DarwinSystemInfo>(call.device.type);
    call.ChangeSettings().channels = system->TotalChannels();
    call.own.driverSettings = std::move(system);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DarwinDriver::ReadLocalConfig(const DriverCall& call)
{
    // A running measurement keeps the settings with which it was prepared.
    if (call.device.inUse)
        return DEV_STATUS_CONTINUE;
    auto system = std::make_unique<DarwinSystemInfo>(call.device.type);
    LocalLinesReader lines(call.block.bytes);
    system->Read(lines);
    call.ChangeSettings().channels = system->TotalChannels();
    call.own.driverSettings = std::move(system);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DarwinDriver::GetChannelNames(const DriverCall& call)
{
    if (!call.device.driverSettings)
        SetDefaults(call);
    call.own.channelNames = MakeDarwinChannelNames(SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DarwinDriver::TestDevice(const DriverCall& call)
{
    return TestByStatusLine(call);
}

DriverAnswer DarwinDriver::GetDeviceInfo(const DriverCall& call)
{
    return call.device.deviceInfoRead ? DEV_STATUS_CONTINUE : ReadDarwinDeviceInfo(call, SettingsOf(call.own));
}

DriverAnswer DarwinDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    const DarwinSystemInfo& system = SettingsOf(call.own);
    if (OpenWithScanRecords(call, {DarwinPoll::MostScans, system.transmitAlarms, system.TotalChannels()}) !=
        DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    if (SelectDevice(call.index, SelectWaitSeconds) != OpenResult::Ok) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    // A new one, since a poll that was made for outputs has not set the system up.
    auto poll = std::make_unique<DarwinPoll>();
    if (poll->SetUp(call)) {
        if (call.block.setClock)
            SetClockAtStart(call, SetDarwinClock);
        else
            StringToDevice(call.index, "UD0\033Z");
    }
    DeselectDevice(call.index);
    call.own.driverRuntime = std::move(poll);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer DarwinDriver::GetData(const DriverCall& call)
{
    return PollOf(call).Poll(call);
}

DriverAnswer DarwinDriver::EndMeasurement(const DriverCall& call)
{
    if (!call.device.scanValues.empty() && SelectDevice(call.index, SelectWaitSeconds) == OpenResult::Ok) {
        ReleaseDarwinOutputs(call.index, SettingsOf(call.own));
        DeselectDevice(call.index);
    }
    return CloseAndFreeScanRecords(call);
}

DriverAnswer DarwinDriver::ListDigitalOutputs(const DriverCall& call)
{
    return ListDarwinRelays(call, SettingsOf(call.own));
}

DriverAnswer DarwinDriver::ListAnalogOutputs(const DriverCall& call)
{
    return ListDarwinAnalogOutputs(call, SettingsOf(call.own));
}

OutputProgress DarwinDriver::StepOutputs(const DriverCall& call, DeviceOutputInfo& job)
{
    return PollOf(call).outputs.Step(call, job);
}

DriverAnswer DarwinDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return ExportDarwinSetup(call);
    case DEV_CMD_SETUP_RESTORE:
        return RestoreDarwinSetup(call);
    case DEV_CMD_SETUP_EDIT:
        return EditDarwinSetup(call);
    case DEV_CMD_DOWNLOAD:
        return ImportDarwinMemoryData(call);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return DarwinAlarmLevels().SendAlarmLevels(call);
    case DEV_CMD_SET_CLOCK:
        return SetClockWhenDue(call, SetDarwinClock);
    case DEV_CMD_RECONNECTED:
        if (!call.device.scanValues.empty())
            PollOf(call).NoteNewConnection();
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
