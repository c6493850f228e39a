#pragma once

#include "common/system/pass_thread.h"

#include <deque>

/// The threads of a service that passes on measured values: one for each of its connections, so that a server that has
/// fallen silent delays only those who use it.
class LoggingThreads {
public:
    void Add(const char* name, PassThread::Pass pass, std::function<void()> last = {});
    void Start();
    void Stop();

private:
    std::deque<PassThread> m_threads;
};
