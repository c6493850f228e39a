#pragma once

#include <future>
#include <thread>

/// Runs a `MeasurementLoop` for as long as it lives: every millisecond, or when its next work is due. Main thread.
class MeasurementThread {
public:
    /// Returns once the thread has published its first clock.
    MeasurementThread();
    /// A thread that hangs in a driver is abandoned after two seconds.
    ~MeasurementThread();

private:
    std::future<void> m_ended;
    std::jthread m_thread;
};
