#include "common/system/gui_call.h"

#include "common/log/guarded.h"
#include "common/system/program_state.h"

#include <QCoreApplication>
#include <QPointer>
#include <QTimer>

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

namespace {

struct PendingCall {
    std::mutex lock; ///< held while the work runs, so that its caller cannot leave meanwhile
    std::condition_variable_any finished;
    std::optional<bool> result;
};

struct WaitingCall {
    QPointer<QObject> context;
    std::function<void()> work;
};

/// Those that came while the GUI thread only painted, and what came behind them. GUI thread.
std::deque<WaitingCall>& WaitingCalls()
{
    static std::deque<WaitingCall> calls;
    return calls;
}

/// Once for each that waits.
void RunWaitingCallLater()
{
    // Timers are not served while the thread only paints.
    QTimer::singleShot(std::chrono::milliseconds(1), QCoreApplication::instance(), [] {
        if (OnlyPainting::IsOn())
            return RunWaitingCallLater();
        const WaitingCall call = std::move(WaitingCalls().front());
        WaitingCalls().pop_front();
        if (call.context)
            call.work();
    });
}

} // namespace

void PostToGuiThread(QObject& context, const std::function<void()>& work)
{
    const auto run = [&context, work] {
        if (!OnlyPainting::IsOn() && WaitingCalls().empty())
            return work();
        WaitingCalls().push_back({&context, work});
        RunWaitingCallLater();
    };
    QMetaObject::invokeMethod(&context, run, Qt::QueuedConnection);
}

bool CallOnGuiThread(const std::stop_token& stop, const std::function<void()>& work)
{
    const auto run = [&work] { return Guarded("CallOnGuiThread", work); };
    if (IsUserInterfaceThread())
        return run();
    if (stop.stop_requested())
        return false;

    const auto call = std::make_shared<PendingCall>();
    PostToGuiThread(*QCoreApplication::instance(), [call, run] {
        const std::scoped_lock lock(call->lock);
        if (!call->result)
            call->result = run();
        call->finished.notify_all();
    });
    std::unique_lock lock(call->lock);
    if (!call->finished.wait(lock, stop, [&] { return call->result.has_value(); }))
        call->result = false;
    return *call->result;
}
