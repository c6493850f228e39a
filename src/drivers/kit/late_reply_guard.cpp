#include "drivers/kit/late_reply_guard.h"

#include "common/time/clock.h"
#include "engine/devices/connection/network_links.h"

#include <algorithm>

namespace {

// In seconds.
constexpr double LongestLateness = 0.5;
/// No reply has a pause as long as this inside it.
constexpr double PauseAfterReply = 0.05;
/// An instrument that talks by itself never falls quiet. In real time, so that no wait depends on the program clock.
constexpr std::chrono::seconds LongestSettling{1};

} // namespace

void LateReplyGuard::NoteTimeOut(const DeviceSettings& device, bool replyHasBegun)
{
    // On the bus a reply is fetched, and the next query cancels one that was not.
    const bool onBus = device.interfaceType == InterfaceType::GPIB;
    m_lateness = onBus ? 0 : std::min<double>(device.timeout, LongestLateness);
    m_owed = !onBus && (m_owed || !replyHasBegun);
    BeginQuietPeriod(m_lateness);
}

void LateReplyGuard::NoteBadReply()
{
    BeginQuietPeriod(PauseAfterReply);
}

bool LateReplyGuard::HasSettled(int discardedBytes)
{
    const double now = GetPerformanceSeconds();
    if (discardedBytes > 0)
        m_quietUntil = std::max(m_quietUntil, now + PauseAfterReply);
    return now >= m_quietUntil || m_giveUp.hasExpired();
}

LateReplyGuard::Verdict LateReplyGuard::CheckReply(int discardedBytes)
{
    const double now = GetPerformanceSeconds();
    if (!m_checkEnd) {
        m_checkEnd = now + m_lateness;
        m_giveUp.setRemainingTime(LongestSettling);
    }
    if (discardedBytes == 0 && now < *m_checkEnd && !m_giveUp.hasExpired())
        return Verdict::Waiting;
    m_owed = false;
    BeginQuietPeriod(m_lateness);
    return discardedBytes > 0 ? Verdict::Doubled : Verdict::Alone;
}

void LateReplyGuard::ForgetIfDisconnected(int deviceIndex)
{
    // A converter passes its station's late reply on to whoever is connected then.
    if (GetDevice(deviceIndex).protocol == LinkProtocol::Direct && !IsNetDeviceConnected(deviceIndex))
        m_owed = false;
}

void LateReplyGuard::BeginQuietPeriod(double seconds)
{
    m_quietUntil = GetPerformanceSeconds() + seconds;
    m_giveUp.setRemainingTime(LongestSettling);
    m_checkEnd.reset();
}
