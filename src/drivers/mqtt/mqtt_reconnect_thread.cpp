#include "drivers/mqtt/mqtt_reconnect_thread.h"

#include "common/log/guarded.h"
#include "drivers/mqtt/mqtt_session.h"
#include "platform/process.h"

namespace {

constexpr std::chrono::milliseconds PassInterval(500);

} // namespace

void MQTTReconnectThread::Watch(const std::shared_ptr<MQTTSession>& session)
{
    const std::scoped_lock lock(m_mutex);
    std::erase_if(m_sessions, [](const std::weak_ptr<MQTTSession>& watched) { return watched.expired(); });
    m_sessions.push_back(session);
    if (!m_thread.joinable())
        m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void MQTTReconnectThread::Stop()
{
    std::jthread ending; // joined when the lock is free again
    const std::scoped_lock lock(m_mutex);
    ending.swap(m_thread);
}

void MQTTReconnectThread::Run(const std::stop_token& stop)
{
    platform::SetThreadName("MQTT reconnect");
    platform::SetThreadPriority(platform::ThreadPriority::BelowNormal);
    std::condition_variable_any rest;
    while (!stop.stop_requested()) {
        Guarded("MQTTReconnectThread", [&] { RunPass(stop); });
        std::unique_lock lock(m_mutex);
        rest.wait_for(lock, stop, PassInterval, [] { return false; });
    }
}

void MQTTReconnectThread::RunPass(const std::stop_token& stop)
{
    std::unique_lock lock(m_mutex);
    const std::vector<std::weak_ptr<MQTTSession>> sessions = m_sessions;
    lock.unlock();
    for (const std::weak_ptr<MQTTSession>& watched : sessions) {
        if (const std::shared_ptr<MQTTSession> session = watched.lock(); session && !stop.stop_requested())
            session->StepReconnect(stop);
    }
}
