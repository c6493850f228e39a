#include "engine/acquisition/measurement/measurement_thread.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/exception_text.h"
#include "common/log/guarded.h"
#include "common/log/journal.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "common/system/measurement_rest.h"
#include "common/system/program_state.h"
#include "common/system/thread_rules.h"
#include "common/time/clock.h"
#include "engine/acquisition/measurement/measurement_loop.h"
#include "engine/acquisition/measurement/pass_steps.h"
#include "engine/acquisition/watchdog/watchdog.h"
#include "engine/devices/connection/device_waits.h"
#include "engine/settings/messages/messages.h"
#include "platform/process.h"
#include "platform/stop_signal.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace {

constexpr std::chrono::seconds StopTimeout{2};

void RestUntil(TimeValue nextPass)
{
    constexpr double MillisecondsPerSecond = 1000;
    constexpr double RoundingTolerance = 1e-3;
    TheEngine().RestUntil(nextPass);
    const double milliseconds = (nextPass - GetLocalTimeSeconds()) * MillisecondsPerSecond - RoundingTolerance;
    // The clock may have been set back meanwhile.
    constexpr double Longest = MeasurementLoop::LongestRest * MillisecondsPerSecond;
    RestUntilMillisecond(static_cast<int>(std::ceil(std::clamp(milliseconds, 1.0, Longest))), AwaitedInputs());
}

void WriteRecentSteps()
{
    QByteArray steps;
    FlushStepRing(
        [](std::string_view line, void* to) { static_cast<QByteArray*>(to)->append(line.data(), std::ssize(line)); },
        &steps);
    AppendTextToFile(ReportFilePath(), steps);
}

/// Only inside a catch block. Nothing is measured from here on, so the watchdog is to restart the computer. Without
/// one, systemd is to restart the service.
void ReportFailure()
{
    AbandonWatchdog();
    const char* const reason = CaughtExceptionText();
    const QString where = Format("MeasurementThread: %d", static_cast<int>(currentPassStep.load()));
    LogCaughtException(where.toLatin1().constData());
    TraceStep(where);
    TheEngine().DumpRunningProjects();
    WriteRecentSteps();
    AddDeviceMessage(MessageKind::SystemInformation, where);
    if (IsServiceMode() && FoundWatchdogCard() == WatchdogCardKind::None) {
        WriteJournal(Format("The measurement has failed (%s). The service ends, to be started again.", reason));
        platform::StopInFailure();
    }
}

void Measure(const std::stop_token& stop, std::promise<void> started, std::promise<void> ended)
{
    const MeasurementThreadMark mark;
    platform::SetThreadName("Measurement");
    platform::SetThreadPriority(platform::ThreadPriority::TimeCritical);
    WriteTrace(Format("MeasurementThreadID: %d", platform::ThreadId()), {}, TraceFlag::Always);
    TheEngine().PublishClock(GetLocalTimeSeconds());
    TheEngine().SetThreadRunning(true);
    started.set_value();
    try {
        const auto loop = std::make_unique<MeasurementLoop>();
        while (!stop.stop_requested()) {
            loop->RunPass();
            RestUntil(loop->NextPass());
        }
    } catch (...) {
        ReportFailure();
    }
    TheEngine().SetThreadRunning(false);
    ended.set_value();
}

} // namespace

MeasurementThread::MeasurementThread()
{
    std::promise<void> started;
    std::promise<void> ended;
    const std::future<void> hasStarted = started.get_future();
    m_ended = ended.get_future();
    m_thread = std::jthread(Measure, std::move(started), std::move(ended));
    hasStarted.wait();
}

MeasurementThread::~MeasurementThread()
{
    m_thread.request_stop();
    WakeMeasurement();
    if (m_ended.wait_for(StopTimeout) == std::future_status::ready)
        return;
    WriteLogLine("MeasurementThread abandoned");
    m_thread.detach();
}
