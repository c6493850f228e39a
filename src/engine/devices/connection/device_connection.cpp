#include "engine/devices/connection/device_connection.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "common/time/waits.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/ports/xgpib.h"
#include "engine/devices/ports/xnet.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace {

constexpr int ConnectionTraceCategory = 1000;
constexpr double KeepAliveWaitSeconds = 5;
constexpr double LongestPortWaitSeconds = 60;
constexpr int MaxLoginAttempts = 6;
constexpr int AcquiredReplySize = 100;

void Trace(const char* step, const QString& text = {})
{
    if (IsTraceCategoryOn(ConnectionTraceCategory))
        TraceCategory(ConnectionTraceCategory, text, step);
}

void SleepSeconds(double seconds)
{
    if (seconds > 0)
        SleepMilliseconds(static_cast<int>(std::lround(seconds * 1000)));
}

void WaitOutReopenGap(const DeviceInterfaceData& device)
{
    // Never longer than the gap itself, though the clock was set back since the close.
    SleepSeconds(device.reopenGap - std::max(GetLocalTimeSeconds() - device.closeTime, 0.0));
}

bool IsInReopenGap(const DeviceInterfaceData& device)
{
    const double sinceClose = GetLocalTimeSeconds() - device.closeTime;
    return sinceClose >= 0 && sinceClose < device.reopenGap;
}

OpenResult ToOpenResult(DeviceStatus status)
{
    if (status == DEV_STATUS_CONTINUE)
        return OpenResult::Ok;
    if (status == DEV_STATUS_BUSY)
        return OpenResult::Connecting;
    return status == DEV_STATUS_REFUSED ? OpenResult::LoginRefused : OpenResult::Failed;
}

OpenResult ToOpenResult(bool opened)
{
    return opened ? OpenResult::Ok : OpenResult::Failed;
}

OpenResult ConnectAndLogIn(int index, XNet& link, OpenFlags flags)
{
    const DeviceInterfaceData& device = GetDevice(index);
    ApplyDevicePortTimeout(index, device.timeout);
    Trace("OpenDevice7d");
    const ConnectResult connected = link.Connect(device.netAddress, device.address, flags);
    Trace("OpenDevice7e");
    if (connected != ConnectResult::Connected)
        return ::ToOpenResult(connected);

    SetDevicePortParameter(index, device.terminatorAfterOpen);
    const DeviceStatus login = SendDeviceCommand(DEV_CMD_LOGIN, index);
    Trace("OpenDevice7f");
    if (login != DEV_STATUS_CONTINUE)
        link.Close();
    return login == DEV_STATUS_REPEAT_LOGIN ? OpenResult::RepeatLogin : ToOpenResult(login);
}

OpenResult ConnectLink(int index, const OpenOptions& options)
{
    const std::shared_ptr<XNet> link = GetDeviceNetConnection(index);
    if (!link)
        return OpenResult::Failed;
    if (link->IsConnected()) {
        if (options.flags.Has(OpenFlag::NonBlocking))
            link->MakeNonBlocking();
        return OpenResult::Ok;
    }
    if (!GetDevice(index).ownsNetLink && !options.connectBorrowed)
        return OpenResult::Failed;
    OpenResult result = OpenResult::RepeatLogin;
    for (int attempt = 0; attempt < MaxLoginAttempts && result == OpenResult::RepeatLogin; ++attempt)
        result = ConnectAndLogIn(index, *link, options.flags);
    return result;
}

OpenResult OpenNetworkLink(int index, const OpenOptions& options)
{
    DeviceInterfaceData& device = GetDevice(index);
    Trace("OpenDevice7a");
    InitNetworkDevice(index);
    LeaveAbandonedNetLink(index);
    const int previousOwner = device.netOwner;
    const bool ownedLink = device.ownsNetLink;
    Trace("OpenDevice7b");
    ShareNetworkConnection(index);
    Trace("OpenDevice7c");
    const OpenResult result = ConnectLink(index, options);
    if (result != OpenResult::Ok) {
        device.netOwner = previousOwner;
        device.ownsNetLink = ownedLink;
    }
    Trace("OpenDevice7g");
    return result;
}

/// Keeps a COM port from being closed for one device while another is taking it into use.
std::mutex serialPortMutex;

OpenResult OpenSerialPort(int index, OpenFlags flags)
{
    const std::scoped_lock lock(serialPortMutex);
    XCom* port = GetDeviceSerialPort(index);
    const bool open = port && (port->IsOpen() || port->Open(flags));
    if (open && flags.Has(OpenFlag::NonBlocking))
        port->MakeNonBlocking();
    if (open)
        GetDevice(index).openState = OpenState::Open;
    Trace("OpenDevice7", QString::number(open));
    return ToOpenResult(open);
}

void CloseSerialPortUnlessShared(int index)
{
    const std::scoped_lock lock(serialPortMutex);
    DeviceInterfaceData& device = GetDevice(index);
    device.openState = OpenState::Closed;
    const bool shared = std::ranges::any_of(ConfiguredDevices(), [&device](const DeviceInterfaceData& other) {
        return other.openState != OpenState::Closed && IsSerialInterface(other.interfaceType) &&
               other.address == device.address;
    });
    if (XCom* port = GetDeviceSerialPort(index); port && !shared)
        port->Close();
}

OpenResult OpenPort(int index, const OpenOptions& options)
{
    const DeviceInterfaceData& device = GetDevice(index);
    if (IsSerialDevice(index))
        return OpenSerialPort(index, options.flags);
    if (device.interfaceType == InterfaceType::GPIB) {
        XGpib* port = GetDeviceGpibPort(index);
        return ToOpenResult(port && port->Open(device.gpibBoard, device.address, options.flags));
    }
    if (device.interfaceType == InterfaceType::ETHERNET)
        return OpenNetworkLink(index, options);
    return OpenResult::Ok;
}

void ClosePort(int index, bool handOver)
{
    if (IsSerialDevice(index))
        return CloseSerialPortUnlessShared(index);
    if (GetInterfaceType(index) == InterfaceType::ETHERNET && handOver && HandOverNetConnection(index))
        return;
    if (const std::shared_ptr<Port> port = GetDevicePort(index))
        port->Close();
}

OpenResult OpenThroughDriverOrPort(int index, const OpenOptions& options)
{
    if (options.flags.Has(OpenFlag::MarkOnly))
        return OpenResult::Ok;
    Trace("OpenDevice5");
    DeviceCommandBlock block(DEV_CMD_OPEN, index);
    block.parameter = options.flags.Has(OpenFlag::NoWait);
    ProcessDeviceCommand(nullptr, block);
    Trace("OpenDevice6");
    return block.handled ? ToOpenResult(block.status) : OpenPort(index, options);
}

OpenResult OpenAndSelect(int index, const OpenOptions& options)
{
    DeviceInterfaceData& device = GetDevice(index);
    Trace("OpenDevice3");
    if (options.flags.Has(OpenFlag::NoWait) && IsInReopenGap(device))
        return OpenResult::Connecting;
    WaitOutReopenGap(device);
    Trace("OpenDevice4");
    OpenResult result = OpenThroughDriverOrPort(index, options);
    Trace("OpenDevice8");
    if (result == OpenResult::Ok) {
        device.openState = OpenState::Open;
        ApplyDevicePortTimeout(index, device.timeout);
        if (options.select)
            result = SelectDevice(index);
        if (result != OpenResult::Ok && IsSerialDevice(index))
            CloseSerialPortUnlessShared(index);
    }
    Trace("OpenDevice9");
    if (result == OpenResult::Ok) {
        SetDevicePortParameter(index, device.terminatorAfterOpen);
    } else if (device.openState != OpenState::Blocked) {
        device.openState = OpenState::Closed;
    }
    Trace("OpenDevice10");
    return result;
}

OpenResult OpenBorrowingFromMeasurement(int index, const OpenOptions& options)
{
    if (GetDevice(index).openState == OpenState::Blocked)
        return OpenResult::Failed;
    DeviceMeasurementHooks& measurement = Connected<DeviceMeasurementHooks>();
    const OpenResult result = measurement.SuspendOnline(index) ? SelectDevice(index) : OpenAndSelect(index, options);
    // No close follows a failure, so nothing else would give the device back.
    if (result == OpenResult::Ok)
        ++GetDevice(index).borrowers;
    else
        measurement.ResumeDevice(index);
    return result;
}

/// Whether a dialogue had it, which is over now.
bool EndBorrowing(DeviceInterfaceData& device)
{
    int count = device.borrowers;
    while (count > 0 && !device.borrowers.compare_exchange_weak(count, count - 1)) {
    }
    return count > 0;
}

} // namespace

OpenResult ToOpenResult(ConnectResult result)
{
    if (result == ConnectResult::InProgress)
        return OpenResult::Connecting;
    return ToOpenResult(result == ConnectResult::Connected);
}

OpenResult OpenDevice(int index, const OpenOptions& options)
{
    const DeviceInterfaceData& device = GetDevice(index);
    Trace("OpenDevice1", device.name);
    if (options.waitForDevice && device.lastAccessTime != 0)
        WaitUntil([&device] { return device.requestBusy == 0; }, KeepAliveWaitSeconds);
    Trace("OpenDevice2");
    const OpenResult result = options.flags.Has(OpenFlag::NonBlocking) ? OpenAndSelect(index, options)
                                                                       : OpenBorrowingFromMeasurement(index, options);
    if (IsTraceCategoryOn(ConnectionTraceCategory)) {
        const char* outcome = result == OpenResult::Connecting ? "Connecting" : "Error";
        TraceCategory(ConnectionTraceCategory, QString("OpenDevice ") + (result == OpenResult::Ok ? "OK" : outcome));
    }
    return result;
}

OpenResult OpenDeviceWait(int index, const OpenOptions& options)
{
    OpenResult result = OpenResult::Busy;
    const auto isDecided = [&] { return (result = OpenDevice(index, options)) != OpenResult::Busy; };
    WaitUntil(isDecided, LongestPortWaitSeconds);
    return result;
}

void CloseDevice(int index, const CloseOptions& options)
{
    DeviceInterfaceData& device = GetDevice(index);
    Trace("CloseDevice1", device.name);
    SleepSeconds(device.closeDelay);
    device.closeTime = GetLocalTimeSeconds();
    const bool wasBorrowed = options.resume && EndBorrowing(device);
    if (device.openState == OpenState::Closed && !options.force) {
        // A poll that was still under way has closed it during the dialogue.
        if (wasBorrowed)
            Connected<DeviceMeasurementHooks>().ResumeDevice(index);
        return;
    }

    DeselectDevice(index);
    if (device.heldOpenState == OpenState::Closed || options.force) {
        DeviceCommandBlock block(DEV_CMD_CLOSE, index);
        ProcessDeviceCommand(nullptr, block);
        if (!block.handled || block.status == DEV_STATUS_EXCEPTION)
            ClosePort(index, options.handOver);
        device.openState = options.block ? OpenState::Blocked : OpenState::Closed;
    }
    if (options.resume)
        Connected<DeviceMeasurementHooks>().ResumeDevice(index);
    Trace("CloseDevice2");
}

bool AcquireDevice(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (device.inUse || device.busyMark.exchange(true))
        return true;
    if (OpenDevice(index, OpenForMeasurement) != OpenResult::Ok) {
        device.busyMark = false;
        return false;
    }
    device.openState = OpenState::Acquired;
    device.scanBuffer.resize(AcquiredReplySize);
    return true;
}

void ReleaseDevice(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (device.openState == OpenState::Acquired) {
        CloseDevice(index);
        device.scanBuffer.clear();
    }
    device.busyMark = false;
}
