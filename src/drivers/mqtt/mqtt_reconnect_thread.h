#pragma once

#include <memory>
#include <mutex>
#include <thread>
#include <vector>

class MQTTSession;

/// The one thread that connects all MQTT devices again after they have lost their brokers. Any thread.
class MQTTReconnectThread {
public:
    /// For as long as the session lives. Starts the thread when it is not running.
    void Watch(const std::shared_ptr<MQTTSession>& session);
    /// Breaks off a connect that is under way.
    void Stop();

private:
    void Run(const std::stop_token& stop);
    void RunPass(const std::stop_token& stop);

    std::mutex m_mutex;
    std::vector<std::weak_ptr<MQTTSession>> m_sessions;
    std::jthread m_thread;
};
