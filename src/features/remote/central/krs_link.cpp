#include "features/remote/central/krs_link.h"

#include "common/log/guarded.h"
#include "features/remote/wire/payload_reader.h"
#include "platform/wait_turns.h"

#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::uint32_t KRS_FRAME_MAGIC = 0xFD0264B7;
constexpr std::uint32_t CodeMask = 0xFFFF;
constexpr int FirstRequestCode = 100;
constexpr int OpenProjectFlag = 0x1;
constexpr std::size_t ReadSize = 1 << 18;

int CodeOf(const RemoteFrameHeader& header)
{
    return static_cast<int>(header.code & CodeMask);
}

} // namespace

KRSLink::KRSLink(platform::TcpSocket socket, std::chrono::seconds timeout, MessageHandler handler)
    : m_socket(std::move(socket)), m_timeout(timeout), m_handler(std::move(handler)), m_thread([this] {
          Guarded("KRSReceiveThread", [this] { KRSReceiveThread(); });
          Close();
      })
{
}

void KRSLink::Close()
{
    const std::scoped_lock lock(m_replyLock);
    m_open = false;
    m_socket.Interrupt();
    m_replyChanged.notify_all();
}

std::optional<QByteArray> KRSLink::KRSTcpTransact(const KrsRequest& request)
{
    std::unique_lock turn(m_requestLock, std::try_to_lock);
    for (Clock::time_point end = Clock::now() + m_timeout;
         !turn && request.waitsForTurn && Clock::now() < end && platform::TakeWaitTurn();)
        turn.try_lock_for(platform::WaitTurnInterval);
    if (!turn || !m_open || request.payload.size() > qsizetype{MaxKrsPayload})
        return std::nullopt;
    {
        const std::scoped_lock lock(m_replyLock);
        m_awaitedCode = static_cast<int>(request.code);
    }
    const RemoteFrameHeader header{.magic = KRS_FRAME_MAGIC,
                                   .code = static_cast<std::uint32_t>(request.code),
                                   .p6 = request.nameLength,
                                   .replyCapacity = static_cast<std::uint32_t>(request.replyCapacity)};
    const std::optional<QByteArray> reply =
        Send(EncodeFrame(header, request.payload)) ? KRSWaitForReply() : std::nullopt;
    if (reply)
        return reply->left(request.replyCapacity);
    Close();
    return std::nullopt;
}

std::optional<QByteArray> KRSLink::KRSWaitForReply()
{
    std::unique_lock lock(m_replyLock);
    m_payloadGrew = false;
    Clock::time_point end = Clock::now() + m_timeout;
    while (!m_replyChanged.wait_for(lock, platform::WaitTurnInterval, [this] { return m_reply || !m_open; })) {
        if (std::exchange(m_payloadGrew, false))
            end = Clock::now() + m_timeout;
        lock.unlock();
        const bool waits = platform::TakeWaitTurn() && Clock::now() < end;
        lock.lock();
        if (!waits)
            break;
    }
    m_awaitedCode.reset();
    return std::exchange(m_reply, std::nullopt);
}

void KRSLink::KRSReceiveThread()
{
    FrameReader reader({.magic = KRS_FRAME_MAGIC, .maxPayload = MaxKrsPayload});
    std::vector<std::uint8_t> buffer(ReadSize);
    while (m_open) {
        const std::optional<std::size_t> count = m_socket.Read(buffer, m_timeout);
        // The rest of a frame that comes after such a silence could not be told from a new one.
        if (!count || (*count == 0 && reader.Pending()))
            return;
        reader.Append({buffer.data(), static_cast<qsizetype>(*count)});
        if (!TakeFrames(reader))
            return;
        const std::scoped_lock lock(m_replyLock);
        m_payloadGrew |= reader.Pending().has_value();
    }
}

bool KRSLink::TakeFrames(FrameReader& reader)
{
    using enum FrameReader::Step;
    for (;;) {
        RemoteFrame frame;
        const FrameReader::Step step = reader.Next(frame);
        if (step == NeedMore || step == Oversized)
            return step == NeedMore;
        if (step != Frame)
            continue;
        if (frame.header.IsReply()) {
            const std::scoped_lock lock(m_replyLock);
            if (m_awaitedCode == CodeOf(frame.header) && !m_reply)
                m_reply = frame.payload;
            m_replyChanged.notify_all();
        } else if (CodeOf(frame.header) < FirstRequestCode) {
            HandleMessage(frame);
        }
        if (frame.header.WantsAcknowledgement())
            Send(EncodeAcknowledgement(frame.header, KRS_FRAME_MAGIC));
    }
}

void KRSLink::HandleMessage(const RemoteFrame& frame)
{
    const auto kind = static_cast<KrsMessage::Kind>(CodeOf(frame.header));
    Guarded("HandleMessageToClient2", [&] {
        PayloadReader payload(frame.payload);
        const QString name = PayloadReader(payload.Bytes(frame.header.p6)).Text();
        m_handler({kind, (frame.header.p5 & OpenProjectFlag) != 0, name, payload.Rest()});
    });
    // The server waits for a header without a code to tell it that these are dealt with.
    if (kind == KrsMessage::Kind::BackupFile || kind == KrsMessage::Kind::UserFileChanged)
        Send(EncodeFrame({.magic = KRS_FRAME_MAGIC}));
}

bool KRSLink::Send(const QByteArray& bytes)
{
    const std::scoped_lock lock(m_sendLock);
    const bool sent = m_socket.Write(bytes, m_timeout) == static_cast<std::size_t>(bytes.size());
    if (!sent)
        Close();
    return sent;
}
