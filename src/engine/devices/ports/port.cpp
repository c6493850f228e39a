#include "engine/devices/ports/port.h"

#include "common/time/time_value.h"

#include <algorithm>

PortSwitches& ThePortSwitches()
{
    static PortSwitches switches;
    return switches;
}

void Port::SetReceiveBuffer(std::span<std::uint8_t> buffer)
{
    m_rxBuffer = buffer;
    m_rxCount = 0;
}

std::chrono::milliseconds Port::ToLimit(double seconds)
{
    // The values come from files, so they may be anything, or no number at all.
    const double bounded = seconds > 0 ? std::min<double>(seconds, SecondsPerDay) : 0.0;
    return std::chrono::round<std::chrono::milliseconds>(std::chrono::duration<double>(bounded));
}
