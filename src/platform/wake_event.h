#pragma once

#include <atomic>

namespace platform {

/// Wakes the one thread that waits for its descriptor to become readable.
class WakeEvent {
public:
    WakeEvent();
    ~WakeEvent();
    WakeEvent(const WakeEvent&) = delete;
    WakeEvent& operator=(const WakeEvent&) = delete;

    int Descriptor() const { return m_fd; }
    /// Any thread, also a signal handler. Never waits.
    void Set();
    bool IsSet() const { return m_set; }
    /// The waiting thread, before it looks for what it was woken for.
    /// Tells whether it was set.
    bool Clear();

private:
    int m_fd;
    std::atomic<bool> m_set = false;
};

} // namespace platform
