#include "platform/stop_signal.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <thread>

namespace platform {

namespace {
std::atomic<bool> stopRequested = false;
std::atomic<void (*)()> stopCallback = nullptr;
} // namespace

void CatchStopSignals(void (*onStop)())
{
    stopCallback = onStop;
    struct sigaction action {};
    action.sa_handler = [](int) {
        stopRequested = true;
        if (const auto callback = stopCallback.load())
            callback();
    };
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        // What was started to outlive its terminal keeps ignoring the terminal's signals.
        if (std::signal(signal, SIG_IGN) != SIG_IGN || signal == SIGTERM)
            sigaction(signal, &action, nullptr);
    }
    std::signal(SIGXFSZ, SIG_IGN);
}

bool IsStopRequested()
{
    return stopRequested;
}

bool IsProcessAlive(int processId)
{
    return kill(processId, 0) == 0 || errno == EPERM;
}

void EndHangingProcess(int processId, std::chrono::seconds reportTime)
{
    constexpr std::chrono::milliseconds Step{50};
    kill(processId, SIGABRT);
    for (std::chrono::milliseconds waited{0}; waited < reportTime && IsProcessAlive(processId); waited += Step)
        std::this_thread::sleep_for(Step);
    kill(processId, SIGKILL);
}

} // namespace platform
