#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"

#include <QString>

#include <array>
#include <cstdint>
#include <vector>

/// The statistics of one channel.
struct StatisticResultItemInfo {
    std::int64_t validScans = 0;
    float minimum = 0;
    TimeValue minimumTime = 0;
    float maximum = 0;
    TimeValue maximumTime = 0;
    float mean = 0;
    float standardDeviation = 0;
    float meanKineticTemperature = 0;
};

struct StatisticResultInfo {
    double start = 0; ///< as asked for
    double end = 0;
    TimeValue firstScanTime = 0; ///< as found
    TimeValue lastScanTime = 0;
    int scanCount = 0;
    std::vector<StatisticResultItemInfo> channels; ///< by position
};

enum class TMOperator : std::int32_t {
    Equal,
    NotEqual,
    AtLeast,
    AtMost,
    Above,
    Below
};
enum class TMState : std::int32_t {
    NotStarted,
    Started,
    Stopped
};

/// Operands are "X" or "M" and a channel number; a value may also be a number.
struct TMCondition {
    QString operand = QStringLiteral("x1");
    TMOperator comparison = TMOperator::Equal;
    QString value = QStringLiteral("1");
};

/// A time measurement: how long it took from one condition to another in the recorded data.
struct TMInfo {
    bool active = false;
    TMCondition start;
    TMCondition stop{.comparison = TMOperator::NotEqual};
    QString comment;
    TMState state = TMState::NotStarted;
    bool invalid = false; ///< a condition names no usable channel
    TimeValue startTime = 0;
    TimeValue stopTime = 0;
};

enum class StatisticHolder : std::uint32_t {
    First = 0x1,
    Second = 0x2
};

/// The last results, kept for text tokens and scripts. GUI thread.
struct StatisticResults {
    std::array<StatisticResultInfo, 2> holders;
    std::vector<TMInfo> timeMeasurements;
};

class CProject;

/// Replaces the chosen holders by the result, with one entry for each channel of the project.
void StoreStatisticResult(CProject& project, StatisticResultInfo result, Flags<StatisticHolder> holders);
