#pragma once

// Turns a range into the round divisions of a chart axis. Any thread.

#include <cstdint>
#include <span>

/// The bits of AxisScaleInfo::flags.
struct AxisScaleFlag {
    static constexpr int Time = 0x1;
    static constexpr int NoWidening = 0x4;       ///< no second pass when the range is not covered
    static constexpr int ExactStep = 0x8;        ///< span / divisions in place of a round step
    static constexpr int NearestCount = 0x10;    ///< the round step or its finer neighbour, by the division count
    static constexpr int FixedDivisions = 0x20;  ///< the range stays as it is
    static constexpr int WishedDivisions = 0x80; ///< the division count stays as it is
    static constexpr int KeepStart = 0x100;      ///< the start is not moved onto a multiple of the step
    static constexpr int FineSpans = 0x200;      ///< time axes: the finer table of spans
    static constexpr int IntegerSteps = 0x2000;
    static constexpr int UnitDivisions = 0x4000; ///< the range stays, with one division for each unit
    static constexpr int KeepEnd = 0x8000;       ///< time axes: count backwards from the end
    static constexpr int IntegerStepsPlusOne = 0x10000;
};

/// How the labels of a time axis are to be read.
enum class AxisTimeUnit : std::uint8_t {
    SecondsAndMinutes = 0,
    Hours = 1,
    UnroundedMinutes = 2,
    Days = 3,
    SeveralDays = 4,
    TenDaysOrMore = 5,
    BelowTenSeconds = 6,
    BelowTenthStep = 7, ///< a span below 10 s with a step below 0.1 s
};

struct AxisScaleInfo {
    // Wished, then actual.
    double minimum = 0;
    double maximum = 1;
    int divisions = 10;

    // Read only.
    int flags = 0;
    int groupSize = 1; ///< divisions to a group

    // Results.
    double step = 0;
    double exponent = 0;  ///< the power of ten that the labels factor out
    double stepDigit = 1; ///< 1, 2, 5 or 10

    // Results for time axes.
    std::uint8_t tableIndex = 0;
    AxisTimeUnit timeUnit = AxisTimeUnit::SecondsAndMinutes;

    // Results for value axes, divided by 10^exponent.
    double scaledMinimum = 0;
    double scaledMaximum = 0;
    double scaledStep = 0;
    double groupStep = 0;
};

void ComputeAxisScale(AxisScaleInfo& axis);

/// The standard spans of a time axis in seconds, ascending, by `tableIndex`.
std::span<const double> GetNiceTimeSteps();
