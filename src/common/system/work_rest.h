#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>

/// The rest of a worker thread that has nothing to do, until there is work for it.
class WorkRest {
public:
    /// Any thread, once `hasWork` would see the work.
    void End();
    /// Until there is work, or for that time. False when the thread is to stop.
    bool Wait(const std::stop_token& stop, std::chrono::milliseconds longest, const std::function<bool()>& hasWork);

private:
    std::mutex m_lock;
    std::condition_variable_any m_ended;
};
