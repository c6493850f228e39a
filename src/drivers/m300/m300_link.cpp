#include "drivers/m300/m300_link.h"

#include "common/time/clock.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_table.h"

#include <array>

namespace {

constexpr double ReconnectPause = 2;
/// How long a poll goes on while it connects. Then it ends, or the project's other devices would lose scans.
constexpr double ConnectGraceSeconds = 0.25;

} // namespace

M300Link& M300Link::Of(int deviceIndex)
{
    static std::array<M300Link, MaxDevices + 1> links;
    return links.at(deviceIndex);
}

DeviceStatus M300Link::Open(const DriverCall& call)
{
    const bool mayWait = call.block.parameter == 0;
    if (mayWait || m_host != call.device.netAddress) {
        m_host = call.device.netAddress;
        m_address = ResolveHostAddress(m_host);
    }
    if (!mayWait)
        return Connect(call);
    m_connecting = false;
    client.SetTimeout(call.device.timeout);
    return client.Open(m_address) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

/// One step.
DeviceStatus M300Link::Connect(const DriverCall& call)
{
    if (!std::exchange(m_connecting, true)) {
        client.SetTimeout(call.device.timeout);
        client.BeginOpen(m_address);
    }
    const Vxi11Client::Progress progress = client.Advance();
    if (progress == Vxi11Client::Progress::Running)
        return DEV_STATUS_BUSY;
    m_connecting = false;
    return progress == Vxi11Client::Progress::Done ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

void M300Link::Close()
{
    m_connecting = false;
    client.Close();
}

OpenResult M300Link::Reconnect(const DriverCall& call)
{
    const double now = GetPerformanceSeconds();
    if (call.device.openState == OpenState::Open) {
        CloseDevice(call.index, {.force = true, .block = true, .resume = false});
        m_givenUpAt = now;
        return OpenResult::NotPossible;
    }
    if (std::abs(now - m_givenUpAt) < ReconnectPause)
        return OpenResult::TooEarly;
    const OpenResult result = OpenDevice(call.index, OpenWithoutWaiting);
    if (result == OpenResult::Connecting)
        return GetLocalTimeSeconds() - call.device.callStart < ConnectGraceSeconds ? OpenResult::Busy : result;
    m_givenUpAt = result == OpenResult::Ok ? 0 : now;
    return result;
}
