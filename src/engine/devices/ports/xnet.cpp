#include "engine/devices/ports/xnet.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/ports/texts.h"

#include <algorithm>
#include <array>
#include <system_error>

using namespace std::chrono_literals;
using platform::ConnectProgress;

namespace {

constexpr int SocketReceiveBufferSize = 50000;
constexpr std::size_t PeekSize = 1000;
/// The system's own limit for a connect is about two minutes.
constexpr std::chrono::milliseconds BlockingConnectLimit = 21s;
/// The system repeats an unanswered connect ever more rarely, and would find a device only long after its return.
constexpr double LongestPendingConnectSeconds = 4;
/// Instruments take their time over encryption.
constexpr std::chrono::milliseconds ShortestTlsLineLimit = 15s;

} // namespace

ConnectResult XNet::Connect(const QString& host, int port, OpenFlags flags)
{
    if (m_connected)
        return ConnectResult::Failed;
    if (IsStillConnecting())
        return ConnectResult::Failed;
    const bool wasConnecting = m_connecting && m_awaitedHost.isEmpty();
    if (wasConnecting)
        TakeProgress(WaitConnected(0));
    if (!wasConnecting || m_connecting)
        BeginConnect(host, port, flags);
    if (m_connected && flags.Has(OpenFlag::Tls))
        m_connected = StartTls();
    if (m_connected)
        return ConnectResult::Connected;
    if (m_connecting)
        return ConnectResult::InProgress;
    Close();
    return ConnectResult::Failed;
}

bool XNet::IsStillConnecting()
{
    if (m_connecting && !m_awaitedHost.isEmpty())
        return !LookupHostAddress(m_awaitedHost);
    // Asking for the outcome takes the socket's error, which `WaitConnected` keeps for the next caller.
    return m_connecting && WaitConnected(0) == ConnectProgress::Pending &&
           GetPerformanceSeconds() - m_connectStart < LongestPendingConnectSeconds;
}

bool XNet::HasReceivedWithin(double seconds) const
{
    return m_lastReceiveTime != 0 && GetPerformanceSeconds() - m_lastReceiveTime < seconds;
}

void XNet::BeginConnect(const QString& host, int port, OpenFlags flags)
{
    m_nonBlocking = flags.Has(OpenFlag::NonBlocking);
    m_connectStart = GetPerformanceSeconds();
    const std::optional<QString> known = LookupHostAddress(host);
    m_awaitedHost = known ? QString() : host;
    m_connecting = !known;
    if (!known)
        return;
    const QString& address = *known;
    if (address != m_host || port != m_port) {
        m_host.clear();
        m_port = 0;
    }
    if (!m_socket.Create()) {
        SetLastDeviceError(LoadResourceText(text::UnableToOpenSocket));
        return;
    }
    m_socket.SetReceiveBufferSize(SocketReceiveBufferSize);
    if (flags.Has(OpenFlag::KeepAlive))
        m_socket.SetKeepAlive();
    m_socket.BeginConnect(address, port);

    if (m_nonBlocking) {
        TakeProgress(m_socket.WaitConnected(flags.Has(OpenFlag::NoWait) ? 0ms : Limit()));
    } else if (m_socket.WaitConnected(BlockingConnectLimit) == ConnectProgress::Connected) {
        m_host = address;
        m_port = port;
        m_connected = true;
    } else {
        const int error = m_socket.ConnectError();
        SetLastDeviceError(
            Format("%s: %d", text::TcpConnectError, error != 0 ? error : static_cast<int>(std::errc::timed_out)));
    }
}

void XNet::TakeProgress(ConnectProgress progress)
{
    m_connected = progress == ConnectProgress::Connected;
    m_connecting = progress == ConnectProgress::Pending;
}

ConnectProgress XNet::WaitConnected(float seconds)
{
    return m_socket.WaitConnected(ToLimit(seconds));
}

bool XNet::StartTls()
{
    return m_socket.StartTls(m_tlsOptions, Limit());
}

void XNet::Close()
{
    m_connected = false;
    m_connecting = false;
    m_socket.Close();
}

std::optional<QByteArray> XNet::ReadLine(int maxLength)
{
    const auto limit = m_socket.IsTlsActive() ? std::max(Limit(), ShortestTlsLineLimit) : Limit();
    std::array<std::uint8_t, PeekSize> chunk;
    QByteArray line;
    // Looking first and then taking exactly the line leaves all that follows it to the next read, of whatever kind.
    while (line.size() < maxLength) {
        const auto room = std::min(chunk.size(), static_cast<std::size_t>(maxLength - line.size()));
        auto seen = std::span(chunk).first(Counted(m_socket.Peek({chunk.data(), room}, limit)));
        const auto end = std::ranges::find(seen, static_cast<std::uint8_t>(Terminator()));
        if (end != seen.end()) {
            seen = {seen.begin(), end + 1};
        } else if (line.size() + std::ssize(seen) == maxLength) {
            // The last place is the terminator's. What else comes there is left to the next read.
            seen = seen.first(seen.size() - 1);
            if (seen.empty())
                return line;
        }
        const std::size_t taken = Counted(m_socket.Read(seen, 0ms));
        if (taken == 0)
            return line.isEmpty() ? std::nullopt : std::optional(line);
        line.append(QByteArrayView(seen.first(taken)));
        if (line.back() == Terminator())
            return line;
    }
    return line;
}

std::size_t XNet::ReadExact(std::span<std::uint8_t> buffer, bool switchToBlocking)
{
    const auto limit = switchToBlocking ? Limit() : PollLimit();
    std::size_t filled = 0;
    while (const std::size_t count = Counted(m_socket.Read(buffer.subspan(filled), limit)))
        filled += count;
    return filled;
}

bool XNet::Write(QByteArrayView data)
{
    if (!m_connected)
        return false;
    if (Counted(m_socket.Write(data, Limit())) == static_cast<std::size_t>(data.size()))
        return true;
    // The peer has half a message, so nothing that follows could be understood.
    m_connected = false;
    return false;
}

std::size_t XNet::PollReceive()
{
    const std::size_t count = m_connected ? Counted(m_socket.Read(m_rxBuffer.subspan(m_rxCount), PollLimit())) : 0;
    if (count > 0)
        m_lastReceiveTime = GetPerformanceSeconds();
    return m_rxCount += count;
}

std::size_t XNet::DiscardInput()
{
    std::array<std::uint8_t, DiscardChunk> chunk;
    std::size_t discarded = 0;
    for (std::size_t count = 1; m_connected && count > 0 && discarded < MostDiscarded; discarded += count)
        count = Counted(m_socket.Read(chunk, 0ms));
    return discarded;
}

std::size_t XNet::Peek()
{
    std::array<std::uint8_t, PeekSize> scratch;
    return Counted(m_socket.Peek(scratch, PollLimit()));
}

int XNet::GetSocketError() const
{
    return m_socket.PendingError() ? 0 : -1;
}

/// Notes the end of the connection, so that the device layer makes a new one although the host still answers pings.
std::size_t XNet::Counted(std::optional<std::size_t> transferred)
{
    if (!transferred)
        m_connected = false;
    return transferred.value_or(0);
}

std::chrono::milliseconds XNet::Limit() const
{
    return ToLimit(Timeout() > 0 ? Timeout() : DefaultTimeout);
}

std::chrono::milliseconds XNet::PollLimit() const
{
    return m_nonBlocking ? 0ms : Limit();
}
