#include "features/remote/wire/frame_channel.h"

#include "engine/settings/program/settings.h"

#include <array>
#include <thread>

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr auto LongestOutputStall = 60s;
constexpr auto OutputPoll = 2ms;
constexpr std::size_t ReadSize = 1 << 16;

} // namespace

FrameChannel::FrameChannel(platform::TcpSocket socket, const FrameRules& rules)
    : m_socket(std::move(socket)), m_reader(rules)
{
    m_socket.SetKeepAlive();
}

void FrameChannel::Send(QByteArrayView bytes)
{
    {
        const std::scoped_lock lock(m_outputLock);
        if (m_output.isEmpty())
            m_lastOutput = steady_clock::now();
        m_output.append(bytes);
    }
    Flush();
}

qsizetype FrameChannel::Unsent() const
{
    const std::scoped_lock lock(m_outputLock);
    return m_output.size();
}

bool FrameChannel::Flush()
{
    const std::scoped_lock lock(m_outputLock);
    if (m_output.isEmpty())
        return true;
    const std::optional<std::size_t> written = m_socket.Write(m_output, 0ms);
    if (written.value_or(0) == 0)
        return written && steady_clock::now() - m_lastOutput < LongestOutputStall;
    m_lastOutput = steady_clock::now();
    m_output.remove(0, static_cast<qsizetype>(*written));
    if (m_output.isEmpty())
        m_output.clear();
    return true;
}

FrameChannel::Event FrameChannel::Receive(RemoteFrame& frame, std::chrono::milliseconds wait, qsizetype mostUnsent)
{
    if (!Flush())
        return Event::Closed;
    const qsizetype unsent = Unsent();
    if (unsent > mostUnsent) {
        std::this_thread::sleep_for(OutputPoll);
        return Event::Idle;
    }
    if (const Event event = NextEvent(frame); event != Event::Idle)
        return event;

    std::array<std::uint8_t, ReadSize> buffer;
    const std::optional<std::size_t> count = m_socket.Read(buffer, unsent > 0 ? std::min(wait, OutputPoll) : wait);
    if (!count)
        return Event::Closed;
    if (*count > 0) {
        m_lastInput = GetPerformanceSeconds();
        m_reader.Append({buffer.data(), static_cast<qsizetype>(*count)});
        return NextEvent(frame);
    }
    if (!m_reader.Pending() || Silence() <= static_cast<double>(PeerTimeout().count()))
        return Event::Idle;
    frame = {.header = *m_reader.Pending()};
    m_reader.Discard();
    return Event::Stalled;
}

FrameChannel::Event FrameChannel::NextEvent(RemoteFrame& frame)
{
    switch (m_reader.Next(frame)) {
    case FrameReader::Step::Frame:
        return Event::Frame;
    case FrameReader::Step::BadHeader:
        return Event::BadHeader;
    case FrameReader::Step::Oversized:
        return Event::Closed;
    default:
        return Event::Idle;
    }
}

std::chrono::seconds PeerTimeout()
{
    return std::chrono::seconds(std::max(Settings()->remote.timeoutSeconds, 1));
}
