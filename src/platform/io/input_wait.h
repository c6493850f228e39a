#pragma once

#include <chrono>
#include <span>

namespace platform {

struct WatchedInput {
    int descriptor;
    bool hasInput = false; ///< Also after an error or a hang-up, and for a descriptor that is closed.
};

/// Waits until one of them has input. False when the time passes first, or a signal comes.
bool WaitForInput(std::span<WatchedInput> inputs, std::chrono::nanoseconds limit);

} // namespace platform
