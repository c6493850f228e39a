#include "features/remote/client/server_link.h"

#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/painted_waits.h"
#include "engine/hooks/remote_messages.h"
#include "platform/wait_turns.h"

namespace {

using namespace std::chrono_literals;

constexpr auto ReceivePause = 100ms;
constexpr double KeepAliveSilenceSeconds = 30;
constexpr int MostKeepAliveFailures = 4;
/// After that many requests without a reply nobody waits any more for a server that says nothing at all.
constexpr int MostTimeouts = 2;
constexpr std::size_t MostOutstanding = 1000;
/// Of a server that reads nothing, and yet asks for acknowledgements.
constexpr qsizetype MostUnsent = 2 * qsizetype{MaxFramePayload};
constexpr int ClientTraceCategory = 1400;
constexpr int KeepAliveTraceCategory = 1500;

} // namespace

ServerLink::ServerLink(platform::TcpSocket socket, MessageHandler onMessage)
    : m_channel(std::move(socket), {.acceptsExtended = true}), m_onMessage(std::move(onMessage)),
      m_thread([this] { ZClientConnectionThread(); })
{
}

void ServerLink::Close()
{
    std::call_once(m_closed, [this] {
        m_broken = true;
        m_channel.Close();
        m_thread.join();
    });
}

std::future<ServerLink::Reply> ServerLink::SendRequest(RemoteFrameHeader request, QByteArrayView payload)
{
    request.check = PayloadCheck(payload);
    const QByteArray bytes = EncodeFrame(request, payload);
    std::promise<Reply> reply;
    std::future<Reply> future = reply.get_future();
    const std::scoped_lock lock(m_lock);
    if (m_broken || m_outstanding.size() >= MostOutstanding || payload.size() > MaxFramePayload) {
        reply.set_value(std::nullopt);
    } else {
        m_outstanding.push_back({request.AnswerCode(), std::move(reply)});
        m_channel.Send(bytes);
    }
    return future;
}

std::optional<RemoteFrame> ServerLink::ZClientTransact(const RemoteFrameHeader& request, QByteArrayView payload)
{
    if (m_timeouts >= MostTimeouts)
        return std::nullopt;
    const PaintedWaits waits;
    std::future<Reply> reply = SendRequest(request, payload);
    const auto end = std::chrono::steady_clock::now() + PeerTimeout();
    while (reply.wait_for(platform::WaitTurnInterval) != std::future_status::ready) {
        if (!platform::TakeWaitTurn())
            return std::nullopt;
        if (std::chrono::steady_clock::now() >= end) {
            ++m_timeouts;
            return std::nullopt;
        }
    }
    return reply.get();
}

void ServerLink::ZClientConnectionThread()
{
    Guarded("ZClientConnectionThread", [this] {
        while (!m_broken && Receive() && KeepAlive()) {
        }
    });
    const std::scoped_lock lock(m_lock);
    m_broken = true;
    for (Outstanding& request : std::exchange(m_outstanding, {}))
        request.reply.set_value(std::nullopt);
}

bool ServerLink::Receive()
{
    RemoteFrame frame;
    switch (m_channel.Receive(frame, ReceivePause, MostUnsent)) {
    case FrameChannel::Event::Closed:
        return false;
    case FrameChannel::Event::BadHeader:
        m_channel.Discard();
        break;
    case FrameChannel::Event::Stalled:
        Complete(frame.header.code, std::nullopt);
        break;
    case FrameChannel::Event::Frame:
        m_timeouts = 0;
        if (!frame.header.IsReply())
            return TakeMessage(std::move(frame));
        Complete(frame.header.code, frame);
        break;
    case FrameChannel::Event::Idle:
        break;
    }
    return true;
}

void ServerLink::Complete(std::uint32_t replyCode, Reply reply)
{
    const std::scoped_lock lock(m_lock);
    if (std::ranges::count(m_outstanding, replyCode, &Outstanding::replyCode) == 0)
        return;
    // A server answers in order, so those before it will get no reply any more.
    for (; m_outstanding.front().replyCode != replyCode; m_outstanding.pop_front())
        m_outstanding.front().reply.set_value(std::nullopt);
    m_outstanding.front().reply.set_value(std::move(reply));
    m_outstanding.pop_front();
}

bool ServerLink::TakeMessage(RemoteFrame frame)
{
    if (frame.header.WantsAcknowledgement())
        m_channel.Send(EncodeAcknowledgement(frame.header));
    if (std::optional<QByteArray> payload = PlainPayload(frame))
        return m_onMessage({.header = frame.header, .payload = std::move(*payload)});
    TraceCategory(ClientTraceCategory, QString::number(frame.header.Code()), "ZClient DATA CRC ERROR");
    return true;
}

/// Any byte from the server is a sign of life, the reply to the question among them.
bool ServerLink::KeepAlive()
{
    const double silence = m_channel.Silence();
    const auto patience = static_cast<double>(m_keepAliveFailures * PeerTimeout().count());
    if (silence < KeepAliveSilenceSeconds) {
        m_keepAliveFailures = 0;
    } else if (silence >= KeepAliveSilenceSeconds + patience) {
        if (m_keepAliveFailures > 0)
            TraceCategory(KeepAliveTraceCategory, "ZSERV_MSG_KEEP_ALIVE failed");
        SendRequest({.code = static_cast<std::uint32_t>(ZSERV_MSG_KEEP_ALIVE)}, {});
        ++m_keepAliveFailures;
    }
    return m_keepAliveFailures <= MostKeepAliveFailures;
}
