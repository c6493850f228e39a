#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <mutex>
#include <thread>

/// Rests for that long, in real time. False when the stop comes first.
bool PauseUnlessStopped(const std::stop_token& stop, std::chrono::milliseconds pause);

/// A worker that rests and makes a pass, again and again. An exception is logged under its name and ends only that
/// pass. Any thread.
class PassThread {
public:
    /// It must own what it uses, since a pass that hangs outlives this object.
    using Pass = std::function<void(const std::stop_token&)>;

    /// `last` is called once, after the stop.
    PassThread(const char* name, std::chrono::milliseconds pause, Pass pass, std::function<void()> last = {});
    ~PassThread() { Stop(); }

    /// Does nothing while the thread is there.
    void Start();
    /// Waits no longer than that for a pass to end.
    void Stop(std::chrono::milliseconds longest = std::chrono::seconds(10));

private:
    const char* m_name;
    std::chrono::milliseconds m_pause;
    Pass m_pass;
    std::function<void()> m_last;
    std::mutex m_lock;
    std::jthread m_thread;
    std::future<void> m_ended;
};
