#pragma once

#include "common/connector.h"
#include "engine/hooks/external_control.h"
#include "features/external_control/ecs_connection.h"

#include <list>

/// The external control server: controllers work batch units and projects over Modbus TCP, or send text commands to a
/// script and the plug-in. It serves `ExternalControlServer` while it lives. GUI thread.
class ECS final : public ExternalControlServer {
public:
    ~ECS() override { Stop(); }

    /// On the port of the settings, unless it runs there. A port that cannot be had is logged.
    void Start() override;
    void Stop() override;
    void ResetEcsUnit(int unit) override { m_units.ResetEcsUnit(unit); }
    void ECSReply(const QByteArray& bytes) override;

    /// 0 while it is stopped.
    int Port() const { return m_listener.IsListening() ? m_listener.Port() : 0; }

private:
    void EcsServerThread(const std::stop_token& stop);

    EcsUnits m_units;
    platform::TcpListener m_listener;
    std::mutex m_connectionsLock;
    std::list<EcsConnection> m_connections;
    std::jthread m_thread;
    Connection<ExternalControlServer> m_served{*this};
};
