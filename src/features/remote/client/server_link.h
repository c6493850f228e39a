#pragma once

#include "common/system/main_tick_rest.h"
#include "features/remote/wire/frame_channel.h"

#include <atomic>
#include <deque>
#include <functional>
#include <future>
#include <thread>

/// The connection to one server, with the thread that receives from it and watches that it lives. Any thread.
class ServerLink {
public:
    /// Gets what the server sends by itself, on the link's thread. False when there is no room, which ends the link.
    using MessageHandler = std::function<bool(RemoteFrame message)>;

    ServerLink(platform::TcpSocket socket, MessageHandler onMessage);
    ~ServerLink() { Close(); }

    /// The reply, whatever its result; nothing when none came in time.
    std::optional<RemoteFrame> ZClientTransact(const RemoteFrameHeader& request, QByteArrayView payload);

    /// Waits for no reply, and leaves no request out because the server is slow.
    void Tell(const RemoteFrameHeader& message, QByteArrayView payload) { SendRequest(message, payload); }

    bool IsBroken() const { return m_broken; }
    /// Returns when the thread has ended.
    void Close();

private:
    using Reply = std::optional<RemoteFrame>;

    /// A request stays here until its reply comes, so that a late one is not taken for that of the next.
    struct Outstanding {
        std::uint32_t replyCode;
        std::promise<Reply> reply;
    };

    std::future<Reply> SendRequest(RemoteFrameHeader request, QByteArrayView payload);
    void ZClientConnectionThread();
    bool Receive();
    void Complete(std::uint32_t replyCode, Reply reply);
    bool TakeMessage(RemoteFrame frame);
    bool KeepAlive();

    const MainTickUse m_tickUse; // the tick takes what has been received
    FrameChannel m_channel;
    const MessageHandler m_onMessage;
    std::mutex m_lock;
    std::deque<Outstanding> m_outstanding;
    std::atomic<bool> m_broken = false;
    std::atomic<int> m_timeouts = 0; ///< since the server last said anything
    int m_keepAliveFailures = 0;
    std::once_flag m_closed;
    std::thread m_thread;
};
