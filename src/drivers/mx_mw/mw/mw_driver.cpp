#include "drivers/mx_mw/mw/mw_driver.h"

#include "common/time/clock.h"
#include "common/time/waits.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/mx_mw/mw/mw_acquisition.h"
#include "drivers/mx_mw/mw/mw_alarm_levels.h"
#include "drivers/mx_mw/mw/mw_card.h"
#include "drivers/mx_mw/mw/mw_poll.h"
#include "drivers/mx_mw/mw/mw_setup_transfer.h"
#include "drivers/mx_mw/mw/mw_unit.h"
#include "drivers/mx_mw/setup/mx_output_lists.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"

#include <QScopeGuard>

namespace {

constexpr double PortWaitSeconds = 5;
constexpr double ReopenGapSeconds = 0.3;
constexpr double SettleSeconds = 0.1;

MWPoll* PollOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<MWPoll*>(device.driverRuntime.get());
}

/// Selects the device, calls `talk` and returns what that does. False also when the device cannot be selected.
template <class Talk>
bool TalkTo(const DriverCall& call, Talk talk)
{
    if (SelectDevice(call.index, PortWaitSeconds) != OpenResult::Ok)
        return false;
    const auto deselect = qScopeGuard([&call] { DeselectDevice(call.index); });
    return talk();
}

enum class UserCommand : int {
    Stop = 0,
    Start = 1,
    Apply = 2,
    KeepAlive = 3,
    Hold = 4, ///< No keep-alives until `KeepAlive`.
};

DeviceStatus RunUserCommand(const DriverCall& call, MWDeviceConfig& settings)
{
    const auto command = static_cast<UserCommand>(call.block.parameter);
    if (command == UserCommand::KeepAlive || command == UserCommand::Hold) {
        if (command == UserCommand::KeepAlive && call.device.keepAliveFlag)
            WaitUntil([&call] { return !IsDeviceJobRunning(call.index); }, PortWaitSeconds);
        call.own.lastAccessTime = static_cast<std::int64_t>(GetLocalTimeSeconds());
        call.own.keepAliveFlag = command == UserCommand::Hold;
        return DEV_STATUS_CONTINUE;
    }
    if (command < UserCommand::Stop || command > UserCommand::Hold)
        return DEV_STATUS_EXCEPTION;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    if (command == UserCommand::Stop) {
        StopDAQ(call);
        call.block.parameter = -1;
        return DEV_STATUS_CONTINUE;
    }
    const bool done =
        command == UserCommand::Start ? StartDAQ(call, settings) : ApplyMWAcquisitionSettings(call, settings);
    return done ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

} // namespace

MWDriver::MWDriver() : OutputWriterDriver("MW-Recorder", {DeviceType::MW100}) {}

// Settings

DriverAnswer MWDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().channels = 0;
    PresetDeviceNetworkAddress(call.index);
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer MWDriver::GetChannelNames(const DriverCall& call)
{
    const MWDeviceConfig& settings = SettingsOf(call.own);
    call.own.channelNames = settings.ChannelNames();
    call.ChangeSettings().channels = settings.ChannelCount();
    call.own.reopenGap = ReopenGapSeconds;
    call.own.remoteEditable = true;
    return DEV_STATUS_CONTINUE;
}

// The connection

DriverAnswer MWDriver::Login(const DriverCall& call)
{
    return LogInToMW(call, SettingsOf(call.own));
}

DriverAnswer MWDriver::TestDevice(const DriverCall& call)
{
    return TestRecorder(call);
}

// A measurement

DriverAnswer MWDriver::GetDeviceInfo(const DriverCall& call)
{
    return GetMWDeviceInfo(call, SettingsOf(call.own));
}

DriverAnswer MWDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && PollOf(call.device))
        return DEV_STATUS_CONTINUE;
    if (SettingsOf(call.own).ChannelCount() == 0 ||
        OpenWithScanRecords(call, {.records = MostMWRecords, .alarmWords = true}) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    auto poll = std::make_unique<MWPoll>(call);
    call.own.deviceScanInterval = poll->Groups().groups.front().interval;
    call.own.synchronisedRecords = poll->IsTimedByUnit();
    call.own.settleTime = SettleSeconds;
    const bool started = TalkTo(call, [&] {
        SetClockAtStart(call, SetMWClock);
        return ApplyMWAcquisitionSettings(call, SettingsOf(call.own));
    });
    if (!started) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    call.own.driverRuntime = std::move(poll);
    call.own.requestBusy = 0;
    call.own.lastAccessTime = static_cast<std::int64_t>(GetLocalTimeSeconds());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MWDriver::GetData(const DriverCall& call)
{
    MWPoll* const poll = PollOf(call.device);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer MWDriver::KeepAlive(const DriverCall& call)
{
    if (MWPoll* const poll = PollOf(call.device))
        poll->KeepAlive(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MWDriver::EndMeasurement(const DriverCall& call)
{
    MWDeviceConfig& settings = SettingsOf(call.own);
    if (call.device.openState == OpenState::Open && IsNetDeviceConnected(call.index)) {
        TalkTo(call, [&] {
            // With a silent unit, each of the commands below would take the whole time-out.
            if (!AskRecorder(call.index, "IS 0").IsList())
                return false;
            if (!settings.keepsRunning)
                StopDAQ(call);
            AskRecorder(call.index, "XK OFF");
            return true;
        });
    }
    settings.lastCardMessage = 0;
    call.own.lastAccessTime = 0;
    return CloseAndFreeScanRecords(call);
}

// Outputs

DriverAnswer MWDriver::ListDigitalOutputs(const DriverCall& call)
{
    if (call.device.active)
        RegisterMXDigitalOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MWDriver::ListAnalogOutputs(const DriverCall& call)
{
    if (call.device.active)
        RegisterMXAnalogOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

// Requests

DriverAnswer MWDriver::OtherCommand(const DriverCall& call)
{
    MWDeviceConfig& settings = SettingsOf(call.own);
    switch (call.block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return ExportMWSetup(call, settings);
    case DEV_CMD_SETUP_RESTORE:
        return RestoreMWSetup(call, settings);
    case DEV_CMD_SETUP_ITEMS:
        return ListMWSetupTags(call, settings);
    case DEV_CMD_DOWNLOAD:
        return DownloadMWFiles(call, settings);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return MWAlarmLevels(settings).SendAlarmLevels(call);
    case DEV_CMD_SET_CLOCK:
        return SetClockWhenDue(call, SetMWClock);
    case DEV_CMD_USER_COMMAND:
        return RunUserCommand(call, settings);
    default:
        return NotHandled;
    }
}
