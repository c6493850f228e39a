#pragma once

#include "common/time/time_value.h"

#include <array>
#include <vector>

/// The state of the stateful formula functions: one record for each call, in the order in which the calls occur.
/// A plain value, so that a measurement, a reader and a checkpoint each get theirs by assignment.
struct MathStateSet {
    std::vector<double> registers; ///< RS and R
};

/// A stop watch of the scripts.
struct TimerInfo {
    TimeValue startTime = 0;
    double accumulatedSeconds = 0;
    bool running = false;
};

/// What the math preparation makes of a project's formulas.
struct MathState {
    static constexpr int TimerCount = 10;

    MathStateSet prepared; ///< for recorded data
    MathStateSet running;  ///< a copy taken at the start of a measurement

    int historySpan = 0;              ///< seconds that a reader must look back
    std::vector<int> scriptRegisters; ///< set by scripts, ascending; a reset keeps them
    std::array<TimerInfo, TimerCount> timers;
};
