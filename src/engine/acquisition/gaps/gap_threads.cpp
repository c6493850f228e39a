#include "engine/acquisition/gaps/gap_threads.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "engine/acquisition/gaps/auto_gap_filling.h"
#include "engine/project/dataops/gaps/gap_alarms.h"
#include "platform/process.h"

#include <condition_variable>
#include <functional>

namespace {

/// A pass that throws is logged, and the next one runs all the same.
void RunEverySecond(const char* name, const std::stop_token& stop, const std::function<void()>& pass)
{
    platform::SetThreadName(name);
    WriteTrace(Format("%sID: %d", name, platform::ThreadId()));
    std::mutex mutex;
    std::condition_variable_any timer;
    std::unique_lock lock(mutex);
    while (!timer.wait_for(lock, stop, std::chrono::seconds(1), [&stop] { return stop.stop_requested(); }))
        Guarded(name, pass);
}

} // namespace

void GapThreads::Start()
{
    m_analysis = std::jthread([](const std::stop_token& stop) {
        AutoGapFilling analysis;
        RunEverySecond("AutoGapFilling", stop, [&] { analysis.RunPass(stop); });
    });
    m_alarms = std::jthread(
        [](const std::stop_token& stop) { RunEverySecond("GapFilledAlarmThread", stop, EvaluateFilledGaps); });
}

void GapThreads::Stop()
{
    m_analysis = {};
    m_alarms = {};
}
