#include "drivers/gl_logger/gl_driver.h"

#include "drivers/gl_logger/gl_channels.h"
#include "drivers/gl_logger/gl_poll.h"
#include "drivers/gl_logger/gl_setup.h"
#include "drivers/gl_logger/gl_usb.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"

#include <QScopeGuard>

namespace {

constexpr int DefaultPort = 8023;
constexpr double ReopenGapSeconds = 1;
constexpr double PortWaitSeconds = 5;

bool IsOnUsb(const DriverCall& call)
{
    return call.device.interfaceType == InterfaceType::USB;
}

GLPoll* PollOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<GLPoll*>(device.driverRuntime.get());
}

/// All of the device's channels are analog inputs.
std::unique_ptr<GLDeviceInfo> MakeSettings(int channels)
{
    auto settings = std::make_unique<GLDeviceInfo>();
    settings->inputCount = channels;
    for (int number = 1; number <= channels; ++number)
        settings->channels.push_back({.number = number});
    settings->FitScalings();
    return settings;
}

void TalkTo(const DriverCall& call, const std::function<void()>& talk)
{
    if (SelectDevice(call.index, PortWaitSeconds) != OpenResult::Ok)
        return;
    const auto deselect = qScopeGuard([&call] { DeselectDevice(call.index); });
    talk();
}

} // namespace

const std::vector<DeviceType>& GLDriver::Types()
{
    using enum DeviceType;
    static const std::vector<DeviceType> types{GL840, GL240, GLT400, GL100};
    return types;
}

GLDriver::GLDriver() : DriverWithSettings("GLDriver", Types()) {}

// Settings

DriverAnswer GLDriver::SetDefaults(const DriverCall& call)
{
    DeviceSettings& device = call.ChangeSettings();
    if (device.type == DeviceType::GL240) {
        device.interfaceType = InterfaceType::USB;
        device.channels = 10;
    } else {
        PresetDeviceNetworkAddress(call.index);
        device.channels = device.type == DeviceType::GL100 ? 4 : 20;
    }
    device.active = true;
    device.usbId = "0";
    device.address = DefaultPort;
    call.own.driverSettings = MakeSettings(device.channels);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer GLDriver::GetChannelNames(const DriverCall& call)
{
    if (!call.device.driverSettings)
        call.own.driverSettings = MakeSettings(call.device.channels);
    call.own.channelNames.clear();
    for (int position = 0; position < call.device.channels; ++position)
        call.own.channelNames += SettingsOf(call.own).ChannelName(position);
    call.own.reopenGap = ReopenGapSeconds;
    return DEV_STATUS_CONTINUE;
}

// The connection

DriverAnswer GLDriver::Open(const DriverCall& call)
{
    if (!IsOnUsb(call))
        return NotHandled;
    // The measurement thread reconnects. It cannot wait for the search, which the poll then makes as its recovery.
    const bool reconnects = call.device.openState == OpenState::Blocked && PollOf(call.device);
    return reconnects || OpenGLUsbDevice(call.index) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DriverAnswer GLDriver::Close(const DriverCall& call)
{
    if (!IsOnUsb(call))
        return NotHandled;
    CloseGLUsbDevice(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer GLDriver::TestDevice(const DriverCall& call)
{
    if (IsOnUsb(call) && !LoadGLUsbLibrary(false))
        return DEV_STATUS_ERROR;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    return AskGL(call.index, "*IDN?") ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

// A measurement

DriverAnswer GLDriver::GetDeviceInfo(const DriverCall& call)
{
    return ReadGLDeviceInfo(call, SettingsOf(call.own));
}

DriverAnswer GLDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && PollOf(call.device))
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    TalkTo(call, [&call] {
        LockGLKeyboard(call);
        CheckGLMedia(call);
    });
    call.own.driverRuntime = std::make_unique<GLPoll>(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer GLDriver::GetData(const DriverCall& call)
{
    GLPoll* const poll = PollOf(call.device);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer GLDriver::EndMeasurement(const DriverCall& call)
{
    if (call.device.openState == OpenState::Open && IsNetDeviceConnected(call.index))
        TalkTo(call, [&call] { SendToGL(call.index, ":STAT:LOCK OFF"); });
    return CloseAndFreeScanRecords(call);
}

DriverAnswer GLDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return GLExportSetup(call, SettingsOf(call.own));
    case DEV_CMD_SETUP_RESTORE:
        return GLRestoreSetup(call);
    case DEV_CMD_SEND_STRING:
        if (IsOnUsb(call))
            WriteToGLUsb(call.index, call.block.bytes);
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_RECEIVE_STRING:
        if (IsOnUsb(call))
            call.block.bytes = ReadLineFromGLUsb(call.index).left(std::max(call.block.parameter, 0));
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
