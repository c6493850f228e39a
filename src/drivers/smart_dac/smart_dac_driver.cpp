#include "drivers/smart_dac/smart_dac_driver.h"

#include "common/log/log.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/smart_dac/setup/setup_transfer.h"
#include "drivers/smart_dac/smart_dac_alarms.h"
#include "drivers/smart_dac/smart_dac_configuration.h"
#include "drivers/smart_dac/smart_dac_poll.h"
#include "drivers/smart_dac/smart_dac_recording.h"
#include "drivers/smart_dac/smart_dac_requests.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"

#include <QScopeGuard>

namespace {

constexpr int MeasurementTraceCategory = 110;
constexpr double PortWaitSeconds = 5;
constexpr double ReopenGapSeconds = 0.2;

SmartDacPoll* PollOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<SmartDacPoll*>(device.driverRuntime.get());
}

bool IsAdministrator(const SmartDacDeviceInfo& settings)
{
    return settings.userLevel.load() == RecorderUserLevel::Administrator;
}

/// Selects the device and calls `talk`, unless it cannot be selected.
void TalkTo(const DriverCall& call, const std::function<void()>& talk)
{
    if (SelectDevice(call.index, PortWaitSeconds) != OpenResult::Ok)
        return;
    const auto deselect = qScopeGuard([&call] { DeselectDevice(call.index); });
    talk();
}

} // namespace

const std::vector<DeviceType>& SmartDacDriver::Types()
{
    using enum DeviceType;
    static const std::vector<DeviceType> types{GX10, GX20, GP10, GP20, GM10};
    return types;
}

SmartDacDriver::SmartDacDriver() : OutputWriterDriver("SmartDac", Types()) {}

// Settings

DriverAnswer SmartDacDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().channels = 0;
    PresetDeviceNetworkAddress(call.index);
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer SmartDacDriver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    SettingsOf(target).TakeOver(SettingsOf(call.own));
    target.channels = call.device.channels;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer SmartDacDriver::GetChannelNames(const DriverCall& call)
{
    QStringList names;
    for (const SmartDacChannel& channel : SettingsOf(call.own).Channels())
        names += channel.name;
    call.own.channelNames = names.mid(0, std::max(call.device.channels, 0));
    call.own.reopenGap = ReopenGapSeconds;
    call.own.remoteEditable = true;
    return DEV_STATUS_CONTINUE;
}

// The connection

DriverAnswer SmartDacDriver::Login(const DriverCall& call)
{
    return LogInToSmartDac(call, SettingsOf(call.own).credentials);
}

DriverAnswer SmartDacDriver::TestDevice(const DriverCall& call)
{
    return TestSmartDac(call, SettingsOf(call.own));
}

// A measurement

DriverAnswer SmartDacDriver::GetDeviceInfo(const DriverCall& call)
{
    return ReadSmartDacDeviceInfo(call, SettingsOf(call.own));
}

DriverAnswer SmartDacDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && PollOf(call.device))
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call, {.records = SmartDacPoll::MostScans, .alarmWords = true}) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    const SmartDacDeviceInfo& settings = SettingsOf(call.own);
    TalkTo(call, [&] {
        if (IsAdministrator(settings))
            SetClockAtStart(call, SetSmartDacClock);
        PrepareSmartDacForScans(call, settings.backupMode);
    });
    call.own.driverRuntime = std::make_unique<SmartDacPoll>(settings);
    TraceCategory(MeasurementTraceCategory, call.device.name, "PrepareMeasurement");
    return DEV_STATUS_CONTINUE;
}

DriverAnswer SmartDacDriver::GetData(const DriverCall& call)
{
    SmartDacPoll* const poll = PollOf(call.device);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer SmartDacDriver::EndMeasurement(const DriverCall& call)
{
    if (call.device.openState == OpenState::Open && IsNetDeviceConnected(call.index)) {
        TalkTo(call, [&] {
            if (SettingsOf(call.own).backupMode == SmartDacBackupMode::StartAndStop)
                StopSmartDacBackup(call.index);
            AskRecorder(call.index, "CLogout");
        });
    }
    TraceCategory(MeasurementTraceCategory, call.device.name, "Cleanup");
    return CloseAndFreeScanRecords(call);
}

// Outputs

DriverAnswer SmartDacDriver::ListDigitalOutputs(const DriverCall& call)
{
    if (call.device.active)
        ListSmartDacDigitalOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer SmartDacDriver::ListAnalogOutputs(const DriverCall& call)
{
    if (call.device.active)
        ListSmartDacAnalogOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

// Requests

DriverAnswer SmartDacDriver::OtherCommand(const DriverCall& call)
{
    SmartDacDeviceInfo& settings = SettingsOf(call.own);
    switch (call.block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return SmartDacExportSetup(call);
    case DEV_CMD_SETUP_RESTORE:
        return SmartDacRestoreSetup(call, settings);
    case DEV_CMD_SETUP_ITEMS:
        return SmartDacGetSetupItems(call);
    case DEV_CMD_DOWNLOAD:
        return DownloadFromSmartDac(call, settings.credentials);
    case DEV_CMD_SET_RECORDING:
        return SwitchSmartDacRecording(call);
    case DEV_CMD_SET_BATCH_TEXT:
        return SendSmartDacBatchTexts(call);
    case DEV_CMD_SEND_PROJECT_TEXT:
        return SendSmartDacProjectText(call);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return SmartDacAlarmLevels(settings).SendAlarmLevels(call);
    case DEV_CMD_SET_CLOCK:
        call.block.parameter = 0;
        return IsAdministrator(settings) ? SetClockWhenDue(call, SetSmartDacClock) : DEV_STATUS_CONTINUE;
    case DEV_CMD_ALARM_ACK:
        return AcknowledgeSmartDacAlarm(call, settings.alarmAckMode);
    case DEV_CMD_USER_COMMAND:
        return DEV_STATUS_EXCEPTION;
    case DEV_CMD_QUERY:
        call.block.text = ExplainSmartDacError(call.index, call.block.text);
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
