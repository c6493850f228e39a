#include "common/system/thread_rules.h"
#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/ports/xnet.h"

#include <algorithm>
#include <cmath>

namespace {

// In seconds.
constexpr double SerialQuietPeriod = 60;
constexpr double SerialPause = 2;
constexpr double NetworkPause = 2;
constexpr double BusPause = 30;
constexpr double NoPause = -1;
constexpr double BlockedRetryPeriod = 30;
constexpr double LongestLinkSilence = 60;
constexpr double ShortestPing = 0.2;

constexpr double PingShareOfTimeout = 0.1;
constexpr int MaxReinitReplyLength = 2000;

/// Clears the busy flag while it lives, so that nobody waits for a poll that is itself stuck in a reconnect.
class PollInterruption {
public:
    explicit PollInterruption(DeviceInterfaceData& device)
        : m_device(device), m_wasPolling(device.pollStart.exchange(false))
    {
    }
    PollInterruption(const PollInterruption&) = delete;
    PollInterruption& operator=(const PollInterruption&) = delete;
    ~PollInterruption() { m_device.pollStart = m_wasPolling; }

private:
    DeviceInterfaceData& m_device;
    bool m_wasPolling;
};

bool HasPassed(double seconds, double since)
{
    return GetPerformanceSeconds() - since > seconds;
}

OpenResult ReconnectSerial(int index, bool select)
{
    DeviceInterfaceData& device = GetDevice(index);
    const bool countsAsUp = device.reconnectFailTime == 0;
    if (countsAsUp && device.lastReconnectTime != 0 && !HasPassed(SerialQuietPeriod, device.lastReconnectTime))
        return OpenResult::NotPossible;

    const PollInterruption interruption(device);
    if (countsAsUp) {
        CloseDevice(index, {.force = true, .resume = false});
        device.reconnectFailTime = GetPerformanceSeconds();
        return OpenResult::NotPossible;
    }
    if (!HasPassed(SerialPause, device.reconnectFailTime))
        return OpenResult::TooEarly;
    if (const OpenResult opened = OpenDevice(index, OpenForMeasurement); opened != OpenResult::Ok)
        return opened;
    device.reconnectFailTime = 0;
    device.lastReconnectTime = GetPerformanceSeconds();
    return select ? SelectDevice(index) : OpenResult::Ok;
}

/// Blocks the device and starts its pause, unless that runs already.
void GiveUpConnection(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    const double failTime = device.reconnectFailTime;
    if (failTime > 0)
        return;
    // A dialogue may have borrowed it meanwhile, and keeps it.
    CloseDevice(index, {.force = true, .handOver = false, .block = true, .resume = false});
    device.lastStatus = DEV_STATUS_ERROR;
    device.reconnectFailTime = failTime < 0 ? -failTime : GetPerformanceSeconds();
}

/// The measurement thread cannot wait for a reply. There it is the driver's to ask for.
bool AnswersReinitCommand(int index)
{
    const QByteArray& command = GetDevice(index).reinitCommand;
    if (command.isEmpty() || IsMeasurementThread())
        return true;
    StringToDevice(index, command);
    return StringFromDevice(index, MaxReinitReplyLength).has_value();
}

OpenResult ReconnectAfterPause(int index, bool select, double pause, const OpenOptions& options)
{
    DeviceInterfaceData& device = GetDevice(index);
    const PollInterruption interruption(device);
    GiveUpConnection(index);
    if (!HasPassed(pause, device.reconnectFailTime))
        return OpenResult::TooEarly;
    if (const OpenResult opened = OpenDevice(index, options); opened != OpenResult::Ok) {
        device.reconnectFailTime = GetPerformanceSeconds();
        return opened;
    }
    device.reconnectFailTime = 0;
    const OpenResult result = select ? SelectDevice(index) : OpenResult::Ok;
    if (result == OpenResult::Ok && !AnswersReinitCommand(index)) {
        GiveUpConnection(index);
        return OpenResult::TooEarly;
    }
    if (result == OpenResult::Ok || device.interfaceType != InterfaceType::ETHERNET)
        device.lastStatus = DEV_STATUS_CONTINUE;
    return result;
}

/// Then it is the station behind the converter that is silent, and the other stations still need the link.
bool IsConverterAlive(const DeviceInterfaceData& device, const XNet& link)
{
    return device.protocol != LinkProtocol::Direct && !ThePortSwitches().noPing && link.IsConnected() &&
           Ping(device.netAddress, std::max(ShortestPing, device.timeout * PingShareOfTimeout), device.address);
}

/// Then it is one unit behind a gateway that is silent.
bool DoOthersGetAnswers(int index, const XNet& link)
{
    const auto isServed = [index](const DeviceInterfaceData& other) {
        return &other != &GetDevice(index) && other.inUse && other.interfaceType == InterfaceType::ETHERNET &&
               other.netOwner == index && other.lastStatus == DEV_STATUS_CONTINUE;
    };
    return GetDevice(index).reconnectFailTime == 0 && link.IsConnected() &&
           link.HasReceivedWithin(LongestLinkSilence) && std::ranges::any_of(ConfiguredDevices(), isServed);
}

OpenResult ReconnectNetwork(int index, bool select, double pause)
{
    const DeviceInterfaceData& device = GetDevice(index);
    LeaveAbandonedNetLink(index);
    const std::shared_ptr<XNet> link = GetDeviceNetConnection(index);
    if (!link)
        return OpenResult::NotPossible;
    if (!device.ownsNetLink || DoOthersGetAnswers(index, *link) || IsConverterAlive(device, *link))
        return OpenResult::NotPossible;
    if (link->IsStillConnecting())
        return OpenResult::Connecting;
    const OpenResult result = ReconnectAfterPause(index, select, pause, OpenWithoutWaiting);
    if (result == OpenResult::Ok)
        SendDeviceCommand(DEV_CMD_RECONNECTED, index);
    return result;
}

/// Another device has found that the link which they share is down. The owner may not be polled for hours.
bool HasLostIdleLink(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    const auto shares = [&](const DeviceInterfaceData& other) {
        return &other != &device && other.inUse && other.interfaceType == InterfaceType::ETHERNET &&
               other.netOwner == index;
    };
    return device.interfaceType == InterfaceType::ETHERNET && device.openState == OpenState::Open &&
           device.ownsNetLink && !device.pollStart && !device.selected && device.onlineSuspendCount == 0 &&
           !IsNetDeviceConnected(index) && std::ranges::any_of(ConfiguredDevices(), shares);
}

bool IsDueForReconnect(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    return device.inUse && !device.keepAliveFlag &&
           (device.openState == OpenState::Blocked || HasLostIdleLink(index)) &&
           device.suspendAtStart == SuspendMode::Running &&
           HasPassed(BlockedRetryPeriod, device.lastReconnectAttempt) && !IsDevicePortBusy(index);
}

} // namespace

OpenResult ReconnectDevice(int index, bool select, bool atOnce)
{
    GetDevice(index).lastReconnectAttempt = GetPerformanceSeconds();
    DeviceCommandBlock block(DEV_CMD_RECONNECT, index);
    ProcessDeviceCommand(nullptr, block);
    if (block.handled)
        return static_cast<OpenResult>(block.status);

    switch (GetInterfaceType(index)) {
    case InterfaceType::COMPORT:
    case InterfaceType::RS422A:
        return ReconnectSerial(index, select);
    case InterfaceType::GPIB:
    case InterfaceType::USB:
        return ReconnectAfterPause(index, select, BusPause, OpenForMeasurement);
    case InterfaceType::ETHERNET:
        return ReconnectNetwork(index, select, atOnce ? NoPause : NetworkPause);
    default:
        return OpenResult::Ok;
    }
}

void ReconnectBlockedDevices()
{
    static double lastRound = -BlockedRetryPeriod;
    if (std::abs(GetPerformanceSeconds() - lastRound) < BlockedRetryPeriod)
        return;
    lastRound = GetPerformanceSeconds();
    for (int index = 0; index < DeviceCount(); ++index) {
        if (IsDueForReconnect(index))
            ReconnectDevice(index);
    }
}
