#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"
#include "engine/project/math/function_states.h"
#include "engine/project/model/channels/channel.h"

#include <QStringList>

#include <array>
#include <memory>
#include <mutex>
#include <vector>

struct PreparedFormulas;

/// The formulas of a project with the state of their stateful functions: one record for each call.
/// A plain value, so that a measurement, a reader and a checkpoint each get theirs by assignment.
struct MathStateSet {
    std::shared_ptr<const PreparedFormulas> formulas; ///< whose calls these records belong to; null until prepared

    std::vector<MeanFunction> means;         ///< SM
    std::vector<IntegralInfo> integrals;     ///< IN and SUM
    std::vector<IDFunctionInfo> differences; ///< ID
    std::vector<MMDInfo> windows;            ///< SD
    std::vector<MathTimerInfo> timers;       ///< TC
    std::vector<FVInfo> lethalities;         ///< FV
    std::vector<FTInfo> timesAbove;          ///< FT
    std::vector<PIDInfo> controllers;        ///< PID
    std::vector<TotalizerInfo> totalizers;   ///< TR: one for each name
    std::vector<double> registers;           ///< RS and R

    TimeValue resetTime = 0; ///< of the last `ResetMathState`: the start time for formulas over recorded data
};

/// A stop watch of the scripts.
struct TimerInfo {
    TimeValue startTime = 0;
    double accumulatedSeconds = 0;
    bool running = false;
};

/// What formulas use that tells a reader what it must know of earlier scans.
enum class FormulaUsage : std::uint32_t {
    PreviousScanValue = 0x1, ///< Y
    PreviousValue = 0x2,     ///< N
    ScanCount = 0x4,         ///< SC
    UserColumns = 0x8,       ///< UCV
    WholeRun = 0x10,         ///< RS, R, SUM, TC, FV, FT or a user curve
};

/// What the math preparation makes of a project's formulas.
struct MathState {
    static constexpr int TimerCount = 10;

    // Under `DataFileLock`.
    MathStateSet prepared; ///< for recorded data
    int historySpan = 0;   ///< seconds that a reader must look back
    Flags<FormulaUsage> usage;

    /// The first scan of the measurement or of the file, from which running intervals count as they do for a reader.
    /// The measurement thread's.
    TimeValue origin = 0;

    mutable std::recursive_mutex lock; ///< guards what follows; take it after any other
    MathStateSet running;              ///< a copy taken at the start of a measurement
    std::vector<int> scriptRegisters;  ///< 0-based, ascending: set by scripts or screen items; a reset keeps them
    QStringList formulaTexts;          ///< the quoted texts of the formulas; only ever appended to
    std::array<TimerInfo, TimerCount> timers;
};
