#include "features/remote/server/connection_thread.h"

#include "common/log/guarded.h"
#include "common/system/gui_call.h"
#include "features/remote/server/push_pass.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/awaited_commands.h"
#include "features/remote/wire/frame_channel.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr auto CyclePause = 10ms;
constexpr int PayloadFailed = -1;
constexpr std::uint32_t FirstMessageCode = 100;
/// Of a request that carries no file.
constexpr qsizetype LongestPlainPayload = 1 << 20;
/// A client that leaves more than this unread gets no further answers until it has caught up.
constexpr qsizetype MostUnsent = 1 << 20;

void RunHandler(const RequestHandler& handler, ZServRequest& request)
{
    const WorkForOthers forClient; // also on the GUI thread
    try {
        RequireOfPeer(!IsDoneOnlyWhileAwaited(request.header.Code()) ||
                      GetPerformanceSeconds() <= request.client->waitsUntil);
        return handler.handle(request);
    } catch (const BadPayload&) {
        // The peer's fault, with which it is not to fill the log.
    } catch (...) {
        LogCaughtException("ZServ::Template");
    }
    request.result = RequestFailed;
    request.reply.clear();
}

class ClientSession {
public:
    ClientSession(ZServModule& server, const std::shared_ptr<ZServConnectionInfo>& client, platform::TcpSocket socket)
        : m_server(server), m_client(client), m_channel(std::move(socket), {.repliesAreAcknowledgements = true}),
          m_pass(*client)
    {
    }

    void Run()
    {
        while (!m_client->closing && Receive()) {
            if (m_channel.Unsent() > 0)
                continue;
            if (const QByteArray queued = m_client->TakeQueued(); !queued.isEmpty())
                m_channel.Send(queued);
            if (!m_client->suspended && !AwaitsAcknowledgement())
                Push();
        }
    }

private:
    bool Receive()
    {
        RemoteFrame frame;
        switch (m_channel.Receive(frame, CyclePause, MostUnsent)) {
        case FrameChannel::Event::Closed:
            return false;
        case FrameChannel::Event::Stalled:
            Reply({m_server, m_client, frame.header, {}, PayloadFailed});
            break;
        case FrameChannel::Event::BadHeader:
            // A web page can have a browser send frames in the body of a request, behind a head that is none.
            return m_speaksFrames;
        case FrameChannel::Event::Frame:
            m_speaksFrames = true;
            if (!frame.header.IsReply())
                Answer(frame);
            else if (frame.header.code == m_awaitedCode)
                m_awaitedCode.reset();
            break;
        default:
            break;
        }
        return true;
    }

    void Answer(const RemoteFrame& frame)
    {
        const auto request =
            std::make_shared<ZServRequest>(ZServRequest{m_server, m_client, frame.header, frame.payload});
        const RequestHandler* handler = TheRequestTable().Find(frame.header.code);
        if (!frame.payload.isEmpty() && frame.header.check != 0 && frame.header.check != PayloadCheck(frame.payload))
            request->result = PayloadFailed;
        else if (!handler)
            request->result = frame.header.code < FirstMessageCode ? RequestFailed : 0;
        else if (!IsAllowed(*handler, frame))
            request->result = RequestFailed;
        else if (!(handler->rules & RequestHandler::OnGuiThread))
            RunHandler(*handler, *request);
        else if (!m_server.RunOnGuiThread([=] { RunHandler(*handler, *request); }, *m_client))
            return Reply({m_server, m_client, frame.header, {}, RequestFailed});
        DropOutdatedFrames(frame.header);
        Reply(*request);
    }

    bool IsAllowed(const RequestHandler& handler, const RemoteFrame& frame) const
    {
        return (m_client->isLocal || !(handler.rules & RequestHandler::CompanionOnly)) &&
               (frame.payload.size() <= LongestPlainPayload || (handler.rules & RequestHandler::CarriesFile));
    }

    /// What was made ready for a watch that has just ended or begun anew.
    void DropOutdatedFrames(const RemoteFrameHeader& request)
    {
        const auto message = static_cast<ZServMessage>(request.code);
        if (message == ZSERV_MSG_START_SURVEILLANCE || message == ZSERV_MSG_STOP_SURVEILLANCE)
            std::erase_if(m_frames, [&](const PushedFrame& frame) { return frame.header.guid == request.guid; });
    }

    void Reply(const ZServRequest& request)
    {
        m_channel.Send(EncodeFrame({.code = request.header.code | REMOTE_CODE_REPLY,
                                    .check = request.result,
                                    .guid = request.header.guid,
                                    .p5 = request.valueA,
                                    .p6 = request.valueB},
                                   request.reply));
    }

    bool AwaitsAcknowledgement() const { return m_awaitedCode && steady_clock::now() < m_awaitedUntil; }

    /// Sends, in one write, up to the first frame that is to be acknowledged.
    void Push()
    {
        m_awaitedCode.reset();
        if (m_frames.empty())
            m_server.UnlessSuspended([this] { m_frames = m_pass.Run(); });
        QByteArray bytes;
        for (; !m_frames.empty() && !m_awaitedCode; m_frames.pop_front()) {
            const auto& [header, payload] = m_frames.front();
            const bool extended = header.magic == REMOTE_FRAME_MAGIC_EXTENDED;
            bytes += extended ? EncodeExtendedFrame(header, payload) : EncodeFrame(header, payload);
            if (header.WantsAcknowledgement() && !payload.isEmpty()) {
                m_awaitedCode = header.AnswerCode();
                m_awaitedUntil = steady_clock::now() + PeerTimeout();
            }
        }
        if (!bytes.isEmpty())
            m_channel.Send(bytes);
    }

    ZServModule& m_server;
    const std::shared_ptr<ZServConnectionInfo> m_client;
    FrameChannel m_channel;
    PushPass m_pass;
    PushedFrames m_frames;
    bool m_speaksFrames = false;
    std::optional<std::uint32_t> m_awaitedCode;
    steady_clock::time_point m_awaitedUntil;
};

} // namespace

void ZServConnectionThread(ZServModule& server, const std::shared_ptr<ZServConnectionInfo>& client,
                           platform::TcpSocket socket)
{
    const WorkForOthers forClient;
    ClientSession(server, client, std::move(socket)).Run();
}
