#include "engine/project/logging/logging_threads.h"

#include <vector>

void LoggingThreads::Add(const char* name, PassThread::Pass pass, std::function<void()> last)
{
    constexpr std::chrono::seconds PassPause{2};
    m_threads.emplace_back(name, PassPause, std::move(pass), std::move(last));
}

void LoggingThreads::Start()
{
    for (PassThread& thread : m_threads)
        thread.Start();
}

void LoggingThreads::Stop()
{
    // Each may have a server to wait for.
    std::vector<std::jthread> stops;
    for (PassThread& thread : m_threads)
        stops.emplace_back([&thread] { thread.Stop(); });
}
