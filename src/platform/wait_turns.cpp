#include "platform/wait_turns.h"

#include <algorithm>
#include <future>
#include <system_error>
#include <utility>

namespace platform {
namespace {

thread_local WaitTurn currentTurn = nullptr;

} // namespace

WaitTurn SetWaitTurn(WaitTurn turn)
{
    return std::exchange(currentTurn, turn);
}

bool HasWaitTurn()
{
    return currentTurn != nullptr;
}

bool TakeWaitTurn()
{
    return !currentTurn || currentTurn();
}

bool WaitInTurns(std::chrono::milliseconds longest, const std::function<bool(std::chrono::milliseconds part)>& wait)
{
    using std::chrono::milliseconds;
    using Clock = std::chrono::steady_clock;
    const Clock::time_point end = Clock::now() + longest;
    while (true) {
        const milliseconds left = std::max(std::chrono::ceil<milliseconds>(end - Clock::now()), milliseconds(0));
        if (wait(HasWaitTurn() ? std::min(left, WaitTurnInterval) : left))
            return true;
        if (left == milliseconds(0) || !TakeWaitTurn())
            return false;
    }
}

void TakeWaitTurnsDuring(const std::function<void()>& call)
{
    if (!HasWaitTurn())
        return call();
    std::future<void> done;
    try {
        done = std::async(std::launch::async, call);
    } catch (const std::system_error&) {
        return call(); // The computer has no more threads.
    }
    while (done.wait_for(WaitTurnInterval) != std::future_status::ready)
        TakeWaitTurn();
    done.get();
}

} // namespace platform
