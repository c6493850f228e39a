#include "drivers/kit/late_reply_guard.h"

#include "common/time/clock.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xnet.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace {

// In seconds.
constexpr double LongestLateness = 0.5;
/// No reply has a pause as long as this inside it.
constexpr double PauseAfterReply = 0.05;
/// A network that has lost a packet delivers what follows it within a few seconds, or not at all.
constexpr double LongestNetworkDelay = 5;
constexpr double PromptReply = 0.1;
/// Projects wait meanwhile.
constexpr double LongestCheck = 5;
/// After a long silence it is not worth more failed attempts.
constexpr int MostOwed = 2;
/// Buffers are small.
constexpr int MostKept = 1000;
/// A network that loses replies makes one by chance.
constexpr int MostUselessConnections = 2;
/// An instrument that talks by itself never falls quiet. In real time, so that no wait depends on the program clock.
constexpr std::chrono::seconds LongestSettling{1};
/// Since the request. Converters and radio links stand still for some seconds.
constexpr double LongestPauseOfLine = 7;
/// Nothing keeps requests for longer than that behind the end of a measurement.
constexpr double LongestDebt = SecondsPerDay;

/// Null unless the device is its only user.
std::shared_ptr<XNet> ConnectionOfItsOwn(int deviceIndex)
{
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    if (device.interfaceType != InterfaceType::ETHERNET || device.protocol != LinkProtocol::Direct)
        return nullptr;
    const std::shared_ptr<XNet> link = GetDeviceNetConnection(deviceIndex);
    for (int other = 0; other < DeviceCount(); ++other) {
        if (other != deviceIndex && GetDeviceNetConnection(other) == link)
            return nullptr;
    }
    return link;
}

bool IsPortShared(int deviceIndex)
{
    for (int other = 0; other < DeviceCount(); ++other) {
        if (other != deviceIndex && GetDevice(other).inUse && ShareInterface(deviceIndex, other))
            return true;
    }
    return false;
}

} // namespace

double LateReplyGuard::ExtraTime(const DeviceSettings& device)
{
    // On the bus a reply is fetched, and the next query cancels one that was not.
    return device.interfaceType == InterfaceType::GPIB ? 0 : std::min<double>(device.timeout, LongestLateness);
}

bool LateReplyGuard::IsStillAwaited(int deviceIndex, double overtime) const
{
    const DeviceSettings& device = GetDevice(deviceIndex);
    if (overtime <= ExtraTime(device))
        return true;
    if (m_sender == ReplySender::Named || device.interfaceType == InterfaceType::GPIB ||
        device.timeout + overtime > LongestPauseOfLine)
        return false;
    const bool isLost = m_lostReplyTime != 0 && (!m_line || m_line->lateReplyTime < m_lostReplyTime);
    return !isLost && IsPortShared(deviceIndex);
}

LateReplyGuard::Line& LateReplyGuard::LineOf(int deviceIndex) const
{
    using DeviceAndPort = std::tuple<DeviceType, int, InterfaceType, int, QString>;
    static std::map<DeviceAndPort, Line> lines;
    const DeviceSettings& device = GetDevice(deviceIndex);
    if (m_sender == ReplySender::Named)
        return lines[{device.type, device.specifier, device.interfaceType, device.address, device.netAddress}];
    if (IsSerialInterface(device.interfaceType))
        return lines[{NoDeviceType, 0, InterfaceType::COMPORT, device.address, {}}];
    return lines[{NoDeviceType, 0, device.interfaceType, device.address, device.netAddress.toLower()}];
}

void LateReplyGuard::BeginScan(int deviceIndex, bool mayAskSeveral)
{
    // Nothing is late there: see `ExtraTime`.
    if (GetDevice(deviceIndex).interfaceType == InterfaceType::GPIB)
        return;
    const bool isFirst = !m_line;
    if (isFirst)
        m_line = &LineOf(deviceIndex);
    const bool isOpen = m_line->unanswered > 0 && GetPerformanceSeconds() - m_line->time < LongestDebt;
    if (isFirst && isOpen && (mayAskSeveral || IsPortShared(deviceIndex)))
        TakeOver(*m_line, deviceIndex);
    else if (!isFirst && m_line->user != this)
        FollowOthers(*m_line, deviceIndex);
    LeaveToOthers(std::max(m_unanswered, 0) + 1);
}

void LateReplyGuard::EndScan()
{
    if (m_line)
        LeaveToOthers(IsReplyOwed() ? std::max(m_unanswered, 1) : 0);
}

void LateReplyGuard::LeaveToOthers(int unanswered)
{
    *m_line = {this, unanswered, m_mayBeBehind, m_longestTime, GetPerformanceSeconds(), m_line->lateReplyTime};
}

void LateReplyGuard::TakeOver(const Line& line, int deviceIndex)
{
    NoteTimeOut(deviceIndex, false);
    m_lostReplyTime = 0;
    m_networkLateness = 0;
    m_owed = MostOwed;
    // The start of this measurement may have asked in vain, too.
    m_unanswered = line.unanswered + MostOwed;
    m_longestTime = m_meanTime = line.longestTime;
}

/// Another device has used the line, and knows better what that owes.
void LateReplyGuard::FollowOthers(const Line& line, int deviceIndex)
{
    m_unanswered = line.unanswered;
    m_owed = std::min(m_unanswered, MostOwed);
    m_mayBeBehind = line.mayBeBehind;
    m_checkEnd.reset();
    if (m_owed > 0)
        SetLateness(GetDevice(deviceIndex));
    m_canMixUp = true;
}

void LateReplyGuard::SetLateness(const DeviceInterfaceData& device)
{
    m_lateness = ExtraTime(device);
    m_timeout = device.timeout;
    const double spacing = device.timeout + 2 * m_lateness;
    m_networkLateness = device.interfaceType == InterfaceType::ETHERNET && spacing < LongestNetworkDelay ? spacing : 0;
}

void LateReplyGuard::NoteTimeOut(int deviceIndex, bool replyHasBegun)
{
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    const bool onBus = device.interfaceType == InterfaceType::GPIB;
    SetLateness(device);
    m_lostReplyTime = GetPerformanceSeconds();
    // What is missing of a reply comes as late as a whole one, and would pass for the next.
    if (!onBus) {
        m_owed = std::min(m_owed + 1, MostOwed);
        m_unanswered = std::min(m_unanswered + 1, MostKept);
    }
    m_canMixUp = m_canMixUp || IsPortShared(deviceIndex);
    BeginQuietPeriod(replyHasBegun ? PauseAfterReply : 0);
}

void LateReplyGuard::NoteBadReply()
{
    BeginQuietPeriod(PauseAfterReply);
}

bool LateReplyGuard::HasSettled(int discardedBytes)
{
    const double now = GetPerformanceSeconds();
    NoteLateBytes(discardedBytes);
    if (discardedBytes > 0)
        m_quietUntil = std::max(m_quietUntil, now + m_pause);
    if (now >= m_quietUntil) {
        if (!IsReplyOwed())
            m_unanswered = 0;
        return true;
    }
    if (!m_giveUp.hasExpired())
        return false;
    // It still answers, so the next reply may be an old one as well.
    if (IsAfterLongSilence()) {
        m_owed = MostOwed;
        m_unanswered -= 1 + static_cast<int>(LongestSettling.count() / m_pause);
    }
    return true;
}

void LateReplyGuard::NoteLateBytes(int count)
{
    if (count > 0 && IsReplyOwed() && m_line)
        m_line->lateReplyTime = GetPerformanceSeconds();
}

void LateReplyGuard::NoteReply(double seconds, bool isAskedSeveral)
{
    m_canMixUp = m_canMixUp || isAskedSeveral;
    if (!isAskedSeveral && !(m_canMixUp && m_sender == ReplySender::Unknown))
        return;
    const bool isNetworkSlow = seconds > PromptReply && m_networkLateness > m_lateness;
    BeginCheck(std::max(isNetworkSlow ? m_networkLateness : m_lateness, LongestAnswer()));
}

/// The true answer of a slow instrument takes its time, too. Before the first one, that may be the whole time-out.
double LateReplyGuard::LongestAnswer() const
{
    constexpr double Margin = 1.5;
    const bool isKnown = m_longestTime > 0 || !IsAfterLongSilence();
    return std::min(isKnown ? Margin * m_longestTime : m_timeout, LongestCheck);
}

bool LateReplyGuard::IsAfterLongSilence() const
{
    return m_canMixUp && m_unanswered > MostOwed;
}

void LateReplyGuard::BeginCheck(double seconds)
{
    m_checkEnd = GetPerformanceSeconds() + seconds;
    m_giveUp.setRemainingTime(std::max(LongestSettling, std::chrono::seconds(std::lround(std::ceil(seconds)))));
}

LateReplyGuard::Verdict LateReplyGuard::CheckReply(int discardedBytes)
{
    const double now = GetPerformanceSeconds();
    if (!m_checkEnd)
        BeginCheck(!IsReplyOwed()         ? std::clamp(2 * m_meanTime, PromptReply, LongestCheck)
                   : IsAfterLongSilence() ? std::max(m_lateness, LongestAnswer())
                                          : m_lateness);
    if (discardedBytes == 0 && now < *m_checkEnd && !m_giveUp.hasExpired())
        return Verdict::Waiting;
    NoteLateBytes(discardedBytes);
    m_mayBeBehind = IsReplyOwed() && discardedBytes == 0;
    // Two have come: the one of now, or another that was missing, and one that was.
    m_owed = discardedBytes > 0 ? std::max(m_owed - 1, 0) : 0;
    BeginQuietPeriod(m_lateness);
    if (discardedBytes == 0)
        m_unanswered = 0;
    else if (IsAfterLongSilence())
        BeginDraining();
    return discardedBytes > 0 ? Verdict::Doubled : Verdict::Alone;
}

/// The instrument stood still, or a line with flow control has held the requests back. Now it answers them all. In
/// pieces, since a poll must end.
void LateReplyGuard::BeginDraining()
{
    m_pause = std::max(PauseAfterReply, LongestAnswer());
    m_quietUntil = std::max(m_quietUntil, GetPerformanceSeconds() + m_pause);
    m_giveUp.setRemainingTime(LongestSettling + std::chrono::seconds(std::lround(std::ceil(m_pause))));
}

bool LateReplyGuard::EndConnection(int deviceIndex)
{
    if (m_isConnectionNew || GetPerformanceSeconds() < m_keepsConnectionUntil)
        return false;
    const std::shared_ptr<XNet> link = IsReplyOwed() ? ConnectionOfItsOwn(deviceIndex) : nullptr;
    if (!link)
        return false;
    link->Close();
    m_networkLateness = 0;
    m_isConnectionNew = true;
    return true;
}

void LateReplyGuard::NoteAnswer(double seconds)
{
    constexpr double Fading = 0.99;
    constexpr double Weight = 0.1;
    if (!IsReplyOwed()) {
        m_meanTime += (m_longestTime > 0 ? Weight : 1) * (seconds - m_meanTime);
        m_longestTime = std::max(seconds, Fading * m_longestTime);
    }
    if (std::exchange(m_isConnectionNew, false))
        m_uselessConnections = 0;
}

void LateReplyGuard::NoteFailedScan()
{
    if (std::exchange(m_isConnectionNew, false) && ++m_uselessConnections >= MostUselessConnections)
        m_keepsConnectionUntil = GetPerformanceSeconds() + SecondsPerHour;
}

void LateReplyGuard::NoteRefusal()
{
    if (m_isConnectionNew)
        m_uselessConnections = MostUselessConnections;
    NoteFailedScan();
}

void LateReplyGuard::ForgetDelayIfDisconnected(int deviceIndex)
{
    if (!IsNetDeviceConnected(deviceIndex))
        m_networkLateness = 0;
}

void LateReplyGuard::BeginQuietPeriod(double seconds)
{
    m_quietUntil = GetPerformanceSeconds() + seconds;
    m_pause = PauseAfterReply;
    m_giveUp.setRemainingTime(LongestSettling);
    m_checkEnd.reset();
}
