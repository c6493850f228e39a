#include "common/numbers/axis_scale.h"

#include "common/numbers/numeric.h"
#include "common/time/time_value.h"

#include <algorithm>
#include <span>

namespace {

using Flag = AxisScaleFlag;

bool HasAny(const AxisScaleInfo& axis, int flags)
{
    return (axis.flags & flags) != 0;
}

// Time axes

// clang-format off
constexpr double CoarseSpans[] = {
    1e-6, 2e-6, 5e-6, 1e-5, 2e-5, 5e-5, 1e-4, 2e-4, 5e-4, 0.001, 0.002, 0.005, 0.01, 0.02, 0.05, 0.1, 0.2, 0.5,
    1, 2, 5, 10, 20, 50, 100, 200, 300, 600, 1200, 3000, 6000, 12000, 18000, 21600, 36000, 43200, 72000, 86400,
    216000, 432000, 604800, 864000, 1728000, 4320000, 6048000, 8640000, 12960000, 25920000, 51840000, 77760000,
    155520000, 311040000};
constexpr double FineSpans[] = {
    1e-6, 2e-6, 5e-6, 1e-5, 2e-5, 5e-5, 1e-4, 2e-4, 5e-4, 0.001, 0.002, 0.005, 0.01, 0.02, 0.05, 0.1, 0.2, 0.5,
    1, 2, 3, 4, 5, 6, 8, 10, 15, 20, 30, 40, 50, 60, 80, 100, 120, 150, 180, 200, 250, 300, 400, 500, 600, 800,
    1000, 1200, 1500, 2000, 2500, 3000, 4000, 5000, 6000, 8000, 10000, 12000, 15000, 18000, 21600, 36000, 43200,
    72000, 86400, 216000, 432000, 864000, 1728000, 4320000, 8640000, 12960000, 25920000, 51840000, 77760000,
    155520000, 311040000};
// clang-format on

constexpr double ShortSpan = 10;
constexpr double ShortStep = 0.1;
constexpr double TenDays = 10.0 * SecondsPerDay;

int DivisionsOf(double rowSpan)
{
    if (rowSpan == DaysPerWeek * SecondsPerDay)
        return DaysPerWeek;
    const bool partOfDay = rowSpan == SecondsPerDay || rowSpan == SecondsPerDay / 2 || rowSpan == SecondsPerDay / 4;
    return partOfDay ? 12 : 10;
}

/// Takes the first row from `firstRow` on that holds the span, else the last. Tells whether a larger one is left.
bool ChooseRow(AxisScaleInfo& axis, double span, std::size_t firstRow)
{
    using Spans = std::span<const double>;
    const Spans table = HasAny(axis, Flag::FineSpans) ? Spans(FineSpans) : Spans(CoarseSpans);
    std::size_t row = firstRow;
    while (row + 1 < table.size() && span > table[row] + Tolerance)
        ++row;
    axis.tableIndex = static_cast<std::uint8_t>(row);
    axis.divisions = DivisionsOf(table[row]);
    axis.step = table[row] / axis.divisions;
    return row + 1 < table.size();
}

AxisTimeUnit UnitOf(double step, bool keepStart)
{
    if (step < SecondsPerHour)
        return step >= SecondsPerMinute && keepStart ? AxisTimeUnit::UnroundedMinutes : AxisTimeUnit::SecondsAndMinutes;
    if (step < SecondsPerDay)
        return AxisTimeUnit::Hours;
    if (step == SecondsPerDay)
        return AxisTimeUnit::Days;
    return step < TenDays ? AxisTimeUnit::SeveralDays : AxisTimeUnit::TenDaysOrMore;
}

int RoundDown(int value, int multiple)
{
    return multiple > 0 ? value / multiple * multiple : value;
}

TimeValue RoundStart(TimeValue start, double step, bool keepStart)
{
    TimeFields fields = SplitTimeValue(start);
    const auto seconds = static_cast<int>(step);
    if (step >= SecondsPerHour)
        fields.minute = fields.second = 0;
    if (step > SecondsPerDay)
        fields.hour = 0;
    if (keepStart)
        return MakeTimeValue(fields);

    fields.fraction = 0;
    if (step < SecondsPerMinute) {
        fields.second = RoundDown(fields.second, seconds);
    } else if (step < SecondsPerHour) {
        fields.minute = RoundDown(fields.minute, seconds / SecondsPerMinute);
        fields.second = 0;
    } else if (step <= SecondsPerDay) {
        fields.hour = RoundDown(fields.hour, seconds / SecondsPerHour);
    } else if (step < TenDays) {
        fields.day = RoundDown(fields.day - 1, seconds / SecondsPerDay) + 1;
    }
    return MakeTimeValue(fields);
}

void ScaleShortTimeAxis(AxisScaleInfo& axis, double span)
{
    ChooseRow(axis, span, 0);
    if (!HasAny(axis, Flag::ExactStep))
        axis.minimum = std::trunc(axis.minimum / axis.step + axis.step / 1000) * axis.step;
    axis.maximum = axis.minimum + axis.divisions * axis.step;
    axis.timeUnit = axis.step < ShortStep ? AxisTimeUnit::BelowTenthStep : AxisTimeUnit::BelowTenSeconds;
}

void ScaleLongTimeAxis(AxisScaleInfo& axis)
{
    const bool keepStart = HasAny(axis, Flag::KeepStart);
    const bool singlePass = HasAny(axis, Flag::NoWidening | Flag::ExactStep | Flag::KeepStart);
    const TimeValue end = axis.maximum;
    TimeValue start = axis.minimum;
    for (std::size_t firstRow = 0;; firstRow = axis.tableIndex + 1u) {
        const bool largerRowLeft = ChooseRow(axis, std::ceil(end - start), firstRow);
        start = RoundStart(start, axis.step, keepStart);
        if (singlePass || !largerRowLeft || end <= start + axis.divisions * axis.step)
            break;
    }
    axis.timeUnit = UnitOf(axis.step, keepStart);

    const double length = axis.divisions * axis.step;
    axis.minimum = HasAny(axis, Flag::KeepEnd) ? end - length : start;
    axis.maximum = HasAny(axis, Flag::KeepEnd) ? end : start + length;
}

void ScaleTimeAxis(AxisScaleInfo& axis)
{
    // Scaling before subtracting absorbs most of the error with which a date holds a fraction of a second.
    constexpr double Scale = 10000;
    const double span = (axis.maximum * Scale - axis.minimum * Scale) / Scale;
    axis.tableIndex = 0;
    axis.exponent = 0;
    axis.stepDigit = 1;
    if (HasAny(axis, Flag::FixedDivisions)) {
        axis.step = span / std::max(axis.divisions, 1);
        axis.timeUnit = UnitOf(axis.step, true);
    } else if (span < ShortSpan) {
        ScaleShortTimeAxis(axis, span);
    } else {
        ScaleLongTimeAxis(axis);
    }
}

// Value axes. They work on the minimum and maximum of the record itself.

constexpr int MaxIntegerDivisions = 50;
constexpr int MaxPasses = 11;

int LabelExponent(const AxisScaleInfo& axis)
{
    const double largest = std::max(std::fabs(axis.minimum), std::fabs(axis.maximum));
    return TruncateToInt(std::floor(std::log10(largest))) / 4 * 4 / 3 * 3;
}

void ScaleIntegerAxis(AxisScaleInfo& axis)
{
    axis.maximum = std::round(axis.maximum);
    const double span = axis.maximum - axis.minimum;
    int count = TruncateToInt(span);
    while (count > MaxIntegerDivisions)
        count /= 2;
    axis.step = count != 0 ? std::floor(span / count) : 1;
    axis.divisions = HasAny(axis, Flag::IntegerStepsPlusOne) ? count + 1 : count;
    axis.exponent = 0;
    axis.stepDigit = 1;
}

void ScaleFixedAxis(AxisScaleInfo& axis)
{
    const double span = axis.maximum - axis.minimum;
    if (HasAny(axis, Flag::UnitDivisions) && !HasAny(axis, Flag::WishedDivisions))
        axis.divisions = std::max(TruncateToInt(span), 1);
    axis.step = span / axis.divisions;
    axis.stepDigit = static_cast<std::uint8_t>(TruncateToInt64(span));
}

/// Rounds the limits outwards to the span's second digit.
void RoundLimits(AxisScaleInfo& axis)
{
    const double unit = PowerOfTen(std::floor(std::log10(axis.maximum - axis.minimum)) - 1);
    if (axis.maximum != 0)
        axis.maximum = std::ceil(axis.maximum / unit - Tolerance) * unit;
    if (axis.minimum != 0)
        axis.minimum = std::floor(axis.minimum / unit + Tolerance) * unit;
}

void ChooseRoundStep(AxisScaleInfo& axis)
{
    double digit = (axis.maximum - axis.minimum) / axis.divisions;
    int power = 0;
    for (; digit > 10 && std::isfinite(digit); digit /= 10)
        ++power;
    for (; digit < 1 && digit > 0; digit *= 10)
        --power;

    if (digit > 5 + Tolerance)
        digit = 10;
    else if (digit > 2 + Tolerance)
        digit = 5;
    else if (digit > 1 + Tolerance)
        digit = 2;
    axis.stepDigit = std::trunc(digit);
    axis.step = power < 0 ? digit / PowerOfTen(-power) : digit * PowerOfTen(power);
}

void PreferNearestCount(AxisScaleInfo& axis)
{
    const auto countFor = [&axis](double step) {
        return TruncateToInt(std::ceil((axis.maximum - axis.minimum) / step - Tolerance));
    };
    const double finerStep = axis.stepDigit == 5 ? axis.step * 2 / 5 : axis.step / 2;
    if (std::abs(countFor(finerStep) - axis.divisions) < std::abs(countFor(axis.step) - axis.divisions))
        axis.step = finerStep;
    axis.divisions = countFor(axis.step);
}

void AlignToStep(AxisScaleInfo& axis)
{
    const double steps = SnapUpToInteger(axis.minimum / axis.step);
    if (!HasAny(axis, Flag::KeepStart) && std::fabs(FractionPart(steps)) > Tolerance)
        axis.minimum = std::floor(axis.minimum / axis.step) * axis.step;
    axis.maximum = axis.minimum + axis.divisions * axis.step;
}

void ScaleRoundAxis(AxisScaleInfo& axis)
{
    const double upperLimit = axis.maximum;
    const int wishedDivisions = axis.divisions;
    const bool singlePass = HasAny(axis, Flag::NoWidening | Flag::ExactStep | Flag::WishedDivisions);
    for (int pass = 0; pass < MaxPasses; ++pass) {
        axis.maximum = upperLimit;
        axis.divisions = wishedDivisions;
        const double span = axis.maximum - axis.minimum;
        RoundLimits(axis);
        if (HasAny(axis, Flag::ExactStep))
            axis.step = span / axis.divisions;
        else
            ChooseRoundStep(axis);
        if (HasAny(axis, Flag::NearestCount) && !HasAny(axis, Flag::ExactStep | Flag::WishedDivisions))
            PreferNearestCount(axis);
        AlignToStep(axis);
        if (singlePass || upperLimit - axis.maximum <= Tolerance)
            return;
    }
}

/// Sorts the limits and keeps them finite and far enough apart to have a step between them.
void MakeRangeUsable(AxisScaleInfo& axis)
{
    for (double* limit : {&axis.minimum, &axis.maximum})
        *limit = std::isnan(*limit) ? 0.0 : std::clamp(*limit, -LargestFloat, LargestFloat);
    if (axis.minimum > axis.maximum)
        std::swap(axis.minimum, axis.maximum);
    if (axis.minimum == axis.maximum)
        axis.maximum += std::max(1.0, std::fabs(axis.minimum) * Tolerance);
    axis.divisions = std::max(axis.divisions, 1);
}

void WriteScaledValues(AxisScaleInfo& axis)
{
    const double factor = PowerOfTen(axis.exponent);
    axis.scaledStep = axis.step / factor;
    axis.scaledMinimum = axis.minimum / factor;
    axis.scaledMaximum = axis.maximum / factor;
    axis.minimum = SnapToZero(axis.minimum);
    axis.maximum = SnapToZero(axis.maximum);
    const double scaledSpan = axis.scaledMaximum - axis.scaledMinimum;
    axis.groupStep = axis.divisions != 0 ? scaledSpan * axis.groupSize / axis.divisions : 0;
}

} // namespace

void ComputeAxisScale(AxisScaleInfo& axis)
{
    if (HasAny(axis, Flag::Time)) {
        ScaleTimeAxis(axis);
        return;
    }

    if (HasAny(axis, Flag::IntegerSteps | Flag::IntegerStepsPlusOne)) {
        ScaleIntegerAxis(axis);
    } else {
        MakeRangeUsable(axis);
        if (HasAny(axis, Flag::FixedDivisions | Flag::UnitDivisions))
            ScaleFixedAxis(axis);
        else
            ScaleRoundAxis(axis);
        axis.exponent = LabelExponent(axis);
    }
    WriteScaledValues(axis);
}

std::span<const double> GetNiceTimeSteps()
{
    return CoarseSpans;
}
