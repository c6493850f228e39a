#pragma once

#include "features/remote/wire/remote_frame.h"
#include "platform/io/tcp_socket.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

/// What the client sends. The server answers each.
enum class KrsCode : std::uint32_t {
    UserFile = 1,
    ReleaseUserFile = 2,
    UserHistory = 3,
    AuditText = 4,
    AskForBackup = 5,
    AskForArchivedFile = 6,
    BatchComplete = 7,
    AdminLogLine = 11,
    RemoveAdminLog = 12,
    BatchFile = 101,
    ArchivedFile = 102,
    ReserveUserFile = 201,
    GetUserFileSize = 202,
    GetUserFile = 203,
    GetAuditFileSize = 206,
    GetAuditFile = 207,
    GetVersion = 208,
    GetAdminLogSize = 211,
    GetAdminLog = 212,
};

struct KrsRequest {
    KrsCode code;
    QByteArray payload = {};
    int nameLength = 0; ///< of the name before a file's content, with its zero
    int replyCapacity = 0;
    bool waitsForTurn = true; ///< otherwise it fails at once while another is under way
};

/// What the server sends by itself.
struct KrsMessage {
    enum class Kind {
        BackupFile = 1,
        ArchivedFile = 2,
        UserFileChanged = 3
    };

    Kind kind;
    bool opensProject = false; ///< the last file of a backup
    QString name = {};
    QByteArrayView content = {};
};

/// The longest payload, in either direction.
inline constexpr std::uint32_t MaxKrsPayload = 0x7FFFFFFF;

/// One TCP connection to the central server, with the thread that receives from it. Any thread; requests take turns.
class KRSLink {
public:
    /// Runs on the receiving thread, and must make no request.
    using MessageHandler = std::function<void(const KrsMessage&)>;

    KRSLink(platform::TcpSocket socket, std::chrono::seconds timeout, MessageHandler handler);
    ~KRSLink() { Close(); }

    bool IsOpen() const { return m_open; }
    void Close();

    /// The reply's payload, cut to the capacity. Without a reply in time the connection is closed: replies carry no
    /// number, and a late one would pass for that of the next request. It stays open when the request's turn does not
    /// come in time, behind a long transfer.
    std::optional<QByteArray> KRSTcpTransact(const KrsRequest& request);

private:
    void KRSReceiveThread();
    /// False when the stream cannot be followed.
    bool TakeFrames(FrameReader& reader);
    void HandleMessage(const RemoteFrame& frame);
    std::optional<QByteArray> KRSWaitForReply();
    bool Send(const QByteArray& bytes);

    platform::TcpSocket m_socket;
    const std::chrono::seconds m_timeout;
    const MessageHandler m_handler;
    std::atomic<bool> m_open = true;
    std::timed_mutex m_requestLock;
    std::mutex m_sendLock;

    std::mutex m_replyLock; ///< for the next three
    std::optional<int> m_awaitedCode;
    std::optional<QByteArray> m_reply;
    bool m_payloadGrew = false; ///< a long frame is coming in, so the server is not silent
    std::condition_variable m_replyChanged;

    std::jthread m_thread;
};
