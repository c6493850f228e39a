#include "features/web/http/http_listener.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "platform/process.h"

namespace {

constexpr std::chrono::milliseconds AcceptSlice{50};
constexpr int PauseMilliseconds = 5;
constexpr double LastAnswerSeconds = 0.5;
constexpr double StopSeconds = 4.5;

} // namespace

HttpListener::HttpListener(std::function<HttpAnswer(const HttpRequest&)> handler)
{
    m_service.handler = std::move(handler);
}

HttpListener::~HttpListener()
{
    Stop();
}

bool HttpListener::Start(const QString& address, int port, std::shared_ptr<const platform::TlsIdentity> identity)
{
    if (State() != WS_STATE_STOPPED || !m_listener.Listen(address, port))
        return false;
    m_port = m_listener.Port();
    m_service.state = WS_STATE_RUNNING;
    m_thread = std::jthread([this, identity = std::move(identity)] { WebServerThread(identity); });
    return true;
}

void HttpListener::RequestStop()
{
    WebServerState expected = WS_STATE_RUNNING;
    m_service.state.compare_exchange_strong(expected, WS_STATE_STOPPING);
}

void HttpListener::Stop()
{
    if (State() == WS_STATE_STOPPED)
        return;
    RequestStop();
    // A large picture may still be encoded.
    DoLongWork("Stopping web server...", BusyFlag::NoCancel, [this](const WorkReport&) {
        m_thread.join();
        WaitForConnections(LastAnswerSeconds);
        {
            const std::scoped_lock lock(m_connectionsLock);
            std::ranges::for_each(m_connections, &WSConnectionInfo::Interrupt);
        }
        WaitForConnections(StopSeconds);
    });
    DropEndedConnections();
    m_service.state = WS_STATE_STOPPED;
}

int HttpListener::ActiveConnections() const
{
    const std::scoped_lock lock(m_connectionsLock);
    return static_cast<int>(std::ranges::count(m_connections, false, &WSConnectionInfo::HasEnded));
}

void HttpListener::WebServerThread(const std::shared_ptr<const platform::TlsIdentity>& identity)
{
    WriteTrace(QString::number(platform::ThreadId()), "WebServerThreadID", TraceFlag::Always);
    while (State() == WS_STATE_RUNNING) {
        if (!Guarded("Webserver accept", [&] { AcceptClient(identity); }))
            SleepMilliseconds(PauseMilliseconds);
    }
    m_listener.Close();
    m_service.state = WS_STATE_ENDED;
}

void HttpListener::AcceptClient(const std::shared_ptr<const platform::TlsIdentity>& identity)
{
    DropEndedConnections();
    std::optional<platform::TcpSocket> client = m_listener.Accept(AcceptSlice);
    // Without a free descriptor the call fails at once.
    if (!client)
        return SleepMilliseconds(1);
    TraceCategory(WebTraceCategory, Format("WS Remote access %s:%d", client->PeerAddress(), client->PeerPort()));
    const std::scoped_lock lock(m_connectionsLock);
    if (State() == WS_STATE_RUNNING && MakeRoom())
        m_connections.emplace_back(m_service, std::move(*client), identity);
}

bool HttpListener::MakeRoom()
{
    int count = 0;
    WSConnectionInfo* stalest = nullptr;
    double stalestTime = 0;
    for (WSConnectionInfo& connection : m_connections) {
        if (connection.HasEnded() || connection.IsInterrupted())
            continue;
        ++count;
        if (const std::optional<double> since = connection.WaitingSince();
            since && (!stalest || *since < stalestTime)) {
            stalest = &connection;
            stalestTime = *since;
        }
    }
    if (count < MostConnections)
        return true;
    // Those that were pushed out need a moment to end.
    if (!stalest || std::ssize(m_connections) >= 2 * MostConnections)
        return false;
    stalest->Interrupt();
    return true;
}

void HttpListener::DropEndedConnections()
{
    const std::scoped_lock lock(m_connectionsLock);
    m_connections.remove_if(std::mem_fn(&WSConnectionInfo::HasEnded));
}

void HttpListener::WaitForConnections(double seconds) const
{
    for (const double end = GetPerformanceSeconds() + seconds;
         ActiveConnections() > 0 && GetPerformanceSeconds() < end;)
        SleepMilliseconds(PauseMilliseconds);
}
