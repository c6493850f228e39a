#include "common/system/pass_thread.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "platform/crash/crash_reporter.h"
#include "platform/process.h"

#include <condition_variable>

using namespace std::chrono_literals;

bool PauseUnlessStopped(const std::stop_token& stop, std::chrono::milliseconds pause)
{
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, stop, pause, [] { return false; });
    return !stop.stop_requested();
}

PassThread::PassThread(const char* name, std::chrono::milliseconds pause, Pass pass, std::function<void()> last)
    : m_name(name), m_pause(pause), m_pass(std::move(pass)), m_last(std::move(last))
{
}

void PassThread::Start()
{
    const std::scoped_lock lock(m_lock);
    if (m_ended.valid() && m_ended.wait_for(0s) != std::future_status::ready)
        return;
    std::packaged_task<void(std::stop_token)> loop(
        [name = m_name, pause = m_pause, pass = m_pass, last = m_last](const std::stop_token& stop) {
            platform::PrepareThreadForCrashReport();
            WriteTrace(Format("%sID: %d", name, platform::ThreadId()), {}, TraceFlag::Always);
            while (PauseUnlessStopped(stop, pause))
                Guarded(name, [&] { pass(stop); });
            if (last)
                Guarded(name, last);
        });
    m_ended = loop.get_future();
    m_thread = std::jthread(std::move(loop));
}

void PassThread::Stop(std::chrono::milliseconds longest)
{
    const std::scoped_lock lock(m_lock);
    if (!m_thread.joinable())
        return;
    m_thread.request_stop();
    if (m_ended.wait_for(longest) == std::future_status::ready)
        m_thread.join();
    else
        m_thread.detach();
}
