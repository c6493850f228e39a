#pragma once

#include <atomic>
#include <functional>

namespace vbs {

/// How others have a say in a running script. It looks at each loop and call.
class RunControl {
public:
    /// Called on the script's own thread after `Ask`. False ends the script.
    std::function<bool()> mayGoOn;

    /// Any thread.
    void Ask() { m_asked = true; }
    /// Any thread. Ends this and every later run, without an error.
    void Stop()
    {
        m_stop = true;
        m_asked = true;
    }

    bool IsStopped() const { return m_stop; }

    bool GoesOn() { return !m_asked.load(std::memory_order_relaxed) || Answer(); }

private:
    bool Answer()
    {
        m_asked = false;
        if (!m_stop && mayGoOn && !mayGoOn())
            m_stop = true;
        if (m_stop)
            m_asked = true;
        return !m_stop;
    }

    std::atomic<bool> m_asked = false;
    std::atomic<bool> m_stop = false;
};

} // namespace vbs
