#include "drivers/kit/library_thread.h"

#include <condition_variable>
#include <deque>

using namespace std::chrono_literals;

struct LibraryThread::Steps {
    void Pass(const std::stop_token& stop)
    {
        std::unique_lock lock(mutex);
        if (!wake.wait(lock, stop, [this] { return !waiting.empty(); }))
            return;
        std::function<bool()> step = std::move(waiting.front());
        waiting.pop_front();
        lock.unlock();
        if (step())
            return;
        lock.lock();
        waiting.push_back(std::move(step));
        lock.unlock();
        PauseUnlessStopped(stop, 1ms);
    }

    std::mutex mutex;
    std::condition_variable_any wake;
    std::deque<std::function<bool()>> waiting;
};

LibraryThread::LibraryThread(const char* name)
    : m_steps(std::make_shared<Steps>()),
      m_thread(name, 0ms, [steps = m_steps](const std::stop_token& stop) { steps->Pass(stop); })
{
}

void LibraryThread::Start(std::function<bool()> step)
{
    {
        const std::scoped_lock lock(m_steps->mutex);
        m_steps->waiting.push_back(std::move(step));
        m_steps->wake.notify_all();
    }
    m_thread.Start();
}
