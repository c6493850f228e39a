#include "drivers/xl100/xl_driver.h"

#include "drivers/kit/device_channels.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/xl100/xl_alarm_levels.h"
#include "drivers/xl100/xl_channels.h"
#include "drivers/xl100/xl_poll.h"
#include "drivers/xl100/xl_setup.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"

namespace {

constexpr int DefaultChannels = 8;
constexpr int TcpPort = 34339;
constexpr double ReopenGap = 1;
constexpr double SelectWaitSeconds = 30;

} // namespace

DriverAnswer XLDriver::SetDefaults(const DriverCall& call)
{
    DriverWithSettings::SetDefaults(call);
    call.ChangeSettings().channels = DefaultChannels;
    call.ChangeSettings().address = TcpPort;
    PresetDeviceNetworkAddress(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer XLDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = MakeXLChannelNames(call.device.channels);
    call.own.reopenGap = ReopenGap;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer XLDriver::Login(const DriverCall& call)
{
    const XLDeviceInfo& settings = SettingsOf(call.own);
    return LogInToRecorder(call, {settings.userName, settings.password});
}

DriverAnswer XLDriver::TestDevice(const DriverCall& call)
{
    RecorderUserLevel level = RecorderUserLevel::Unknown;
    const DeviceStatus status = TestRecorder(call, &level);
    if (status == DEV_STATUS_CONTINUE)
        SettingsOf(call.own).administrator = level == RecorderUserLevel::Administrator;
    return status;
}

DriverAnswer XLDriver::GetDeviceInfo(const DriverCall& call)
{
    return call.device.deviceInfoRead ? DEV_STATUS_CONTINUE : XLGetDeviceInfo(call);
}

DriverAnswer XLDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    const int channels = static_cast<int>(MakeXLChannelNames(call.device.channels).size());
    if (OpenWithScanRecords(call, {.alarmWords = true, .channels = channels}) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    if (SelectDevice(call.index, SelectWaitSeconds) != OpenResult::Ok) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    SetClockAtStart(call, XLSetClock);
    auto poll = std::make_unique<XLPoll>();
    poll->XLReadScanInterval(call.index);
    DeselectDevice(call.index);
    call.own.driverRuntime = std::move(poll);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer XLDriver::GetData(const DriverCall& call)
{
    auto* const poll = dynamic_cast<XLPoll*>(call.device.driverRuntime.get());
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer XLDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer XLDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return ReceiveXLSetup(call);
    case DEV_CMD_SETUP_RESTORE:
        return XLRestoreSetup(call);
    case DEV_CMD_SETUP_ITEMS:
        return XLReadSetupItems(call);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return XLAlarmLevels().SendAlarmLevels(call);
    case DEV_CMD_SET_CLOCK:
        return SetClockWhenDue(call, XLSetClock);
    default:
        return NotHandled;
    }
}
