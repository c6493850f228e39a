#include "features/remote/central/krs_connection_manager.h"

#include "common/binary_io.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/system/pass_thread.h"
#include "common/time/clock.h"
#include "engine/devices/ports/network.h"
#include "engine/hooks/notification_status.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "features/remote/central/texts.h"
#include "platform/process.h"

using namespace std::chrono_literals;

namespace {

constexpr std::int32_t ProtocolVersion = 2;
constexpr int AttemptsWithRetry = 5;
constexpr int RetryMilliseconds = 5000;
constexpr double PingSeconds = 5;
constexpr double TrustedSeconds = 10;
constexpr std::chrono::seconds PassPause{10};

constexpr std::chrono::milliseconds ConnectGlance{100};

const KrsRequest VersionRequest{.code = KrsCode::GetVersion, .replyCapacity = sizeof(ProtocolVersion)};

} // namespace

bool KRSConnectionManager::Start(bool retry)
{
    const PaintedWaits waits;
    Disconnect();
    m_started = true;
    const bool connected = Connect(retry ? AttemptsWithRetry : 1);
    const std::scoped_lock lock(m_threadLock);
    m_thread = std::jthread([this](const std::stop_token& stop) {
        WriteTrace(Format("KRSClientInitThreadID: %d", platform::ThreadId()));
        while (PauseUnlessStopped(stop, PassPause))
            Guarded("KRSClientInitThread", [this] { RunPass(); });
    });
    return connected;
}

void KRSConnectionManager::Disconnect()
{
    const std::scoped_lock lock(m_threadLock);
    m_started = false;
    ReplaceLink(nullptr);
    m_thread = {};
    m_failed = false;
    TheNotificationStatus().centralServerError = false;
}

std::optional<QByteArray> KRSConnectionManager::Request(const KrsRequest& request)
{
    const PaintedWaits waits;
    const std::shared_ptr<KRSLink> link = EnsureConnected() ? Link() : nullptr;
    if (!link)
        return std::nullopt;
    WriteTrace(Format("RTS %d", request.code));
    const std::optional<QByteArray> reply = link->KRSTcpTransact(request);
    WriteTrace(reply ? "RTS OK" : "RTS FAILED");
    TheNotificationStatus().centralServerError = !reply;
    return reply;
}

void KRSConnectionManager::RunPass()
{
    if (!m_failed)
        return m_handlers.sendPendingData();
    if (!AnswersPing())
        return NoteLoss();
    // A computer that has just come up needs time to start its server.
    if (m_echoSeen.exchange(true) && Connect(1))
        m_handlers.restored();
}

bool KRSConnectionManager::Connect(int attempts)
{
    if (m_connecting.exchange(true))
        return false;
    bool connected = false;
    while (!(connected = Guarded("KRSConnectionManager::Connect", [this] { return OpenLink(); })) && --attempts > 0)
        SleepMilliseconds(RetryMilliseconds);
    m_connecting = false;
    if (!connected) {
        const QString error = Format("KRS Connect error: %X", 1);
        WriteTrace(error);
        ReplaceLink(nullptr);
        NoteLoss(error);
        return false;
    }

    m_lastTest = GetPerformanceSeconds();
    m_failed = m_echoSeen = m_versionReported = false;
    TheNotificationStatus().centralServerError = false;
    if (m_lossReported.exchange(false))
        AddDeviceMessage(MessageKind::CentralServerOk);
    m_handlers.sendPendingData();
    return true;
}

bool KRSConnectionManager::OpenLink()
{
    const UserFileSettings settings = Settings()->userFile;
    const std::chrono::seconds timeout(std::max(settings.krsTimeoutSeconds, 1));
    platform::TcpSocket socket;
    socket.Create();
    socket.SetKeepAlive();
    socket.BeginConnect(ResolveHostAddress(settings.krsComputerName), settings.krsPort);
    using enum platform::ConnectProgress;
    platform::ConnectProgress progress = Pending;
    for (std::chrono::milliseconds left = timeout; progress == Pending && left > 0s && m_started; left -= ConnectGlance)
        progress = socket.WaitConnected(ConnectGlance);
    if (progress != Connected) {
        WriteTraceText("Cannot open TCPIP port on KRS computer");
        return false;
    }
    // It is there, so its silence to a ping says nothing.
    m_usesPing = m_usesPing && AnswersPing();

    const auto link = std::make_shared<KRSLink>(std::move(socket), timeout, m_handlers.message);
    ReplaceLink(link);
    const std::optional<QByteArray> version = link->KRSTcpTransact(VersionRequest);
    if (!version || ByteReader(*version).Get<std::int32_t>() == ProtocolVersion)
        return version.has_value();
    WriteTrace("Wrong KRS server version");
    if (!m_versionReported.exchange(true))
        ServiceMessage(text::CentralServerWrongVersion);
    return false;
}

bool KRSConnectionManager::EnsureConnected()
{
    if (!IsConnected())
        return false;
    const std::shared_ptr<KRSLink> link = Link();
    if (!link || !link->IsOpen())
        return Connect(1);
    if (GetPerformanceSeconds() - m_lastTest < TrustedSeconds)
        return true;
    KrsRequest test = VersionRequest;
    test.waitsForTurn = false;
    // It stays open when another request is under way, which is as good a test.
    if (AnswersPing() && (link->KRSTcpTransact(test) || link->IsOpen())) {
        m_lastTest = GetPerformanceSeconds();
        return true;
    }
    link->Close();
    NoteLoss();
    return false;
}

bool KRSConnectionManager::AnswersPing() const
{
    const UserFileSettings settings = Settings()->userFile;
    return !m_usesPing || Ping(settings.krsComputerName, PingSeconds, settings.krsPort);
}

void KRSConnectionManager::NoteLoss(const QString& reason)
{
    if (!m_started)
        return;
    m_failed = true;
    TheNotificationStatus().centralServerError = true;
    if (!m_lossReported.exchange(true))
        AddDeviceMessage(MessageKind::CentralServerUnavailable, reason);
}

std::shared_ptr<KRSLink> KRSConnectionManager::Link() const
{
    const std::scoped_lock lock(m_linkLock);
    return m_link;
}

void KRSConnectionManager::ReplaceLink(std::shared_ptr<KRSLink> link)
{
    const std::scoped_lock lock(m_linkLock);
    if (m_started || !link)
        m_link.swap(link);
    // The old one, or a new one that has come too late.
    if (link)
        link->Close();
}
