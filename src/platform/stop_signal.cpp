#include "platform/stop_signal.h"

#include <QByteArray>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstddef>
#include <string_view>
#include <thread>

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace platform {

namespace {
std::atomic<bool> stopRequested = false;
std::atomic<bool> stopsInFailure = false;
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

void StopInFailure()
{
    stopsInFailure = true;
    std::raise(SIGTERM);
}

bool StopsInFailure()
{
    return stopsInFailure;
}

void AskForStopTime()
{
    constexpr std::string_view Request = "EXTEND_TIMEOUT_USEC=30000000";
    const QByteArray path = qgetenv("NOTIFY_SOCKET");
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    if (path.isEmpty() || path.size() >= qsizetype{sizeof address.sun_path})
        return;
    std::ranges::copy(path, address.sun_path);
    if (path.startsWith('@')) // without a file
        address.sun_path[0] = '\0';
    const int socket = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + path.size());
    sendto(socket, Request.data(), Request.size(), MSG_NOSIGNAL | MSG_DONTWAIT,
           reinterpret_cast<const sockaddr*>(&address), length);
    close(socket);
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
