#include "drivers/rms/rms_push_server.h"

#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/system/program_state.h"
#include "drivers/rms/rms_reports.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/settings/messages/messages.h"
#include "platform/process.h"

using namespace std::chrono_literals;

namespace {

constexpr int ServerTrace = 3000;
constexpr std::size_t MostConnections = 100;
constexpr auto IdlePause = 100ms;
constexpr auto BusyPause = 5ms;

} // namespace

void RMSPushServer::Start()
{
    const std::scoped_lock lock(m_threadMutex);
    if (!m_thread.joinable())
        m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void RMSPushServer::Stop()
{
    const std::scoped_lock lock(m_threadMutex);
    m_thread = {};
}

void RMSPushServer::Run(const std::stop_token& stop)
{
    platform::SetThreadName("RMSServer");
    WriteTrace(QString::number(platform::ThreadId()), "RMSServerThreadID", TraceFlag::Always);
    while (!stop.stop_requested()) {
        if (!UpdateListener()) {
            std::this_thread::sleep_for(IdlePause);
            continue;
        }
        Accept();
        std::erase_if(m_connections, [](RMSPushConnection& connection) {
            return !Guarded("RMSServer", [&connection] { return connection.Serve(); });
        });
    }
    m_connections.clear();
    m_listener.Close();
}

/// False while nothing is to listen, or nothing can.
bool RMSPushServer::UpdateListener()
{
    DeviceManagerSettings& settings = TheDeviceManagerSettings();
    const int port = settings.rmsGatewayPort;
    if (m_listener.IsListening() && m_port == port && TheRMSReports().HasDevices() && !IsServiceClient())
        return true;
    m_connections.clear();
    m_listener.Close();
    if (!TheRMSReports().HasDevices() || IsServiceClient())
        return false;
    m_port = port;
    settings.rmsGatewayPortChanged = false;
    if (m_listener.Listen({}, port)) {
        m_reportedPort = 0;
        return true;
    }
    // Another program may have the port for a while.
    if (std::exchange(m_reportedPort, port) != port) {
        TraceCategory(ServerTrace, "RMSserver bind error!");
        AddDeviceMessage(MessageKind::RmsServerPortError);
    }
    return false;
}

void RMSPushServer::Accept()
{
    std::optional<platform::TcpSocket> socket = m_listener.Accept(m_connections.empty() ? IdlePause : BusyPause);
    if (!socket)
        return;
    // Whoever has something to say is served at once, so the oldest is one that keeps silent.
    if (m_connections.size() >= MostConnections)
        m_connections.erase(m_connections.begin());
    m_connections.emplace_back(std::move(*socket));
}
