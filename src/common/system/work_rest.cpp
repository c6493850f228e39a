#include "common/system/work_rest.h"

void WorkRest::End()
{
    // Taken and let go, so that the call cannot fall between the waiter's look for work and its wait.
    {
        const std::scoped_lock lock(m_lock);
    }
    m_ended.notify_one();
}

bool WorkRest::Wait(const std::stop_token& stop, std::chrono::milliseconds longest,
                    const std::function<bool()>& hasWork)
{
    std::unique_lock lock(m_lock);
    m_ended.wait_for(lock, stop, longest, hasWork);
    return !stop.stop_requested();
}
