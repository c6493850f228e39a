#include "platform/wait_turns.h"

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

} // namespace platform
