#pragma once

#include <chrono>
#include <functional>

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

/// For another thread: calls `wait`, which is true once that is ready, for a part of the time after the other and takes
/// a turn between them. False when the time is over first. Hold no lock that the turn needs but within `wait`.
bool WaitInTurns(std::chrono::milliseconds longest, const std::function<bool(std::chrono::milliseconds part)>& wait);

/// For a call that waits by itself and cannot be broken off, as into a maker's library: returns when it is done.
/// Another thread makes it for one that has something to do meanwhile.
void TakeWaitTurnsDuring(const std::function<void()>& call);

} // namespace platform
