#include "features/external_control/ecs_server.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/queues/script_queue.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/process.h"

namespace {

constexpr std::chrono::milliseconds AcceptWait{100};
constexpr std::size_t MostConnections = 256;

} // namespace

void ECS::Start()
{
    const int port = Settings()->ecs.port;
    if (m_listener.IsListening() && m_listener.Port() == port)
        return;
    Stop();
    if (m_listener.Listen(Startup()->publicListenAddress, port)) {
        m_thread = std::jthread([this](const std::stop_token& stop) { EcsServerThread(stop); });
        return;
    }
    const QString failure = Format("The external control server (ECS) cannot listen on port %d.", port);
    WriteLogLine(failure);
    AddDeviceMessage(MessageKind::SystemInformation, failure);
}

void ECS::Stop()
{
    if (m_listener.IsListening()) {
        m_thread = {};
        m_listener.Close();
        for (EcsConnection& connection : m_connections)
            connection.RequestStop();
        Connected<PluginHooks>().DLLECS("\001Shutdown", 0);
        m_connections.clear();
    }
    m_units.Clear();
}

void ECS::ECSReply(const QByteArray& bytes)
{
    const QUuid id = TheScriptQueue().CallerOfRunningScript();
    const std::scoped_lock lock(m_connectionsLock);
    if (const auto connection = std::ranges::find(m_connections, id, &EcsConnection::Id);
        connection != m_connections.end())
        connection->QueueReply(bytes);
}

void ECS::EcsServerThread(const std::stop_token& stop)
{
    WriteTrace(Format("ECS-Server ThreadID: %d", platform::ThreadId()), {}, TraceFlag::Always);
    while (!stop.stop_requested()) {
        std::optional<platform::TcpSocket> socket = m_listener.Accept(AcceptWait);
        const std::scoped_lock lock(m_connectionsLock);
        m_connections.remove_if(std::mem_fn(&EcsConnection::HasEnded));
        if (socket && m_connections.size() < MostConnections)
            Guarded("EcsServerThread", [&] { m_connections.emplace_back(std::move(*socket), m_units); });
    }
}
