#pragma once

#include <chrono>

namespace platform {

/// What a thread does again and again while it waits for a socket, a serial line or the end of a pause. False: it waits
/// no longer, as if the time had passed.
using WaitTurn = bool (*)();

inline constexpr std::chrono::milliseconds WaitTurnInterval{20};

/// For the calling thread, which has none at first. Gives the one before.
WaitTurn SetWaitTurn(WaitTurn turn);
bool HasWaitTurn();
/// True without one.
bool TakeWaitTurn();

} // namespace platform
