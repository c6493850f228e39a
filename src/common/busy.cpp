#include "common/busy.h"

#include "common/connector.h"
#include "common/painted_waits.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "platform/file_error.h"

#include <QScopeGuard>

#include <algorithm>
#include <atomic>
#include <future>
#include <mutex>
#include <system_error>
#include <thread>

namespace {

constexpr double RefreshSeconds = 0.05;
constexpr double SmallestTotal = 0.1;
constexpr double FullPercent = 100;

std::atomic<int> busyDepth = 0;
std::mutex idleCallbackMutex;

std::function<void()>& IdleCallback()
{
    static std::function<void()> callback;
    return callback;
}

void CallIdleCallback()
{
    std::unique_lock lock(idleCallbackMutex);
    const std::function<void()> callback = IdleCallback();
    lock.unlock();
    if (callback)
        callback();
}

void RunIdleWorkWhenDue()
{
    static double lastIdleTime = 0;
    const double now = GetPerformanceSeconds();
    if (now - lastIdleTime <= RefreshSeconds)
        return;
    lastIdleTime = now;
    Connected<Prompts>().RunIdleWork();
}

/// Keeps the windows painted until the work is done.
void AwaitWork(const std::future<void>& done, const PromptText& caption, Flags<BusyFlag> flags,
               const std::atomic<double>& share, std::atomic<bool>& cancelled)
{
    constexpr std::chrono::milliseconds PaintPause{10};
    constexpr double SecondsWithoutWindow = 1;
    const OnlyPainting onlyPainting;
    const double start = GetPerformanceSeconds();
    std::unique_ptr<ProgressDisplay> window;
    do {
        if (!window && !WorkForOthers::IsOn() && GetPerformanceSeconds() - start > SecondsWithoutWindow)
            window = Connected<Prompts>().OpenBusyWindow(caption, flags | BusyFlag::Modal);
        if (window)
            window->SetPercent(static_cast<int>(share * FullPercent));
        Connected<Prompts>().PaintWindows(window && !flags.Has(BusyFlag::NoCancel));
        cancelled = window && window->IsCancelled();
        CallIdleCallback();
    } while (done.wait_for(PaintPause) != std::future_status::ready);
    if (!window)
        return;
    // Or it would stay on the screen until the caller, who may have more to do, returns to the event loop.
    window.reset();
    Connected<Prompts>().PaintWindows(false);
    std::this_thread::sleep_for(PaintPause);
    Connected<Prompts>().PaintWindows(false);
}

} // namespace

void DoLongWork(const PromptText& caption, Flags<BusyFlag> flags, const LongWork& work)
{
    std::atomic<double> share = 0;
    std::atomic<bool> cancelled = false;
    const WorkReport report = [&](double done) {
        share = done;
        if (cancelled)
            throw WorkCancelled();
    };
    if (!IsUserInterfaceThread() || IsServiceMode())
        return work(report);
    std::pair<int, platform::FileError> failure;
    std::packaged_task<void()> task([&] {
        const auto noteFailure = qScopeGuard([&] { failure = {platform::LastErrorCode(), platform::LastFileError()}; });
        work(report);
    });
    std::future<void> done = task.get_future();
    std::jthread thread;
    try {
        thread = std::jthread([&task] { task(); });
    } catch (const std::system_error&) {
        return work(report); // The computer has no more threads.
    }
    AwaitWork(done, caption, flags, share, cancelled);
    thread.join();
    platform::FailWith(failure.first, failure.second);
    done.get();
}

BusyWindow::BusyWindow(const PromptText& caption, double total, Flags<BusyFlag> flags)
    : m_display(PaintedWaits::JoinTask()), m_total(std::max(SmallestTotal, total))
{
    if (!m_display && !IsServiceMode() && !WorkForOthers::IsOn())
        m_display = Connected<Prompts>().OpenBusyWindow(caption, flags);
}

bool BusyWindow::Update(double done, const QString& status)
{
    const int percent = static_cast<int>(std::min(FullPercent, std::max(0.0, done * FullPercent / m_total)));
    const double now = GetPerformanceSeconds();
    if (percent == m_percent && status.isEmpty() && now - m_lastRefresh < RefreshSeconds)
        return !m_cancelled;
    m_percent = percent;
    m_lastRefresh = now;
    if (m_display) {
        m_display->SetPercent(percent);
        if (!status.isEmpty())
            m_display->SetText(status);
    }
    PumpOneMessage();
    m_cancelled = m_cancelled || (m_display && m_display->IsCancelled());
    return !m_cancelled;
}

MessageWindow::MessageWindow(const PromptText& caption, const PromptText& text, int animation, int picture)
    : m_display(IsServiceMode() || WorkForOthers::IsOn()
                    ? nullptr
                    : Connected<Prompts>().OpenMessageWindow({caption, text, animation, picture}))
{
}

void MessageWindow::SetText(const PromptText& text)
{
    if (m_display)
        m_display->SetText(text);
}

WaitCursor::WaitCursor() : m_shown(IsUserInterfaceThread() && !IsServiceMode())
{
    if (m_shown)
        Connected<Prompts>().SetWaitCursor(true);
}

WaitCursor::~WaitCursor()
{
    if (m_shown)
        Connected<Prompts>().SetWaitCursor(false);
}

BusySection::BusySection()
{
    ++busyDepth;
}

BusySection::~BusySection()
{
    --busyDepth;
}

int GetBusyDepth()
{
    return busyDepth;
}

PumpResult PumpOneMessage(bool runIdle)
{
    PumpResult result;
    if (IsUserInterfaceThread()) {
        const WorkForOthers::Interruption events;
        result = Connected<Prompts>().PumpEvents();
        if (runIdle)
            RunIdleWorkWhenDue();
    }
    CallIdleCallback();
    return result;
}

void PumpPendingMessages(bool runIdle)
{
    // Timers that are always due must not keep the caller here.
    constexpr int MaxRounds = 100;
    for (int round = 0; round < MaxRounds; ++round) {
        if (!PumpOneMessage(runIdle).handledMessage)
            break;
    }
}

void SetIdleCallback(std::function<void()> callback)
{
    const std::scoped_lock lock(idleCallbackMutex);
    IdleCallback() = std::move(callback);
}
