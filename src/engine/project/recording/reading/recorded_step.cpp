#include "engine/project/recording/reading/recorded_step.h"

#include "engine/project/model/settings/project_settings.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double RelativeTolerance = 0.01;
constexpr double MicrosecondsPerSecond = 1e6;

bool Agree(std::optional<double> a, std::optional<double> b)
{
    return a && b && std::abs(*a - *b) <= *b * RelativeTolerance;
}

double UsualSpacing(const ProjectSettings& settings)
{
    const double interval = settings.interval.seconds;
    const DataReduction& reduction = settings.reduction;
    return reduction.type == ReductionType::Controlled
               ? std::max(reduction.interval * SecondsPerUnit(reduction.intervalUnit), interval)
               : interval;
}

double FindSpacing(const ProjectSettings& settings, const ScanDistance& distance)
{
    const double interval = settings.interval.seconds;
    const DataReduction& reduction = settings.reduction;
    const bool reduced = reduction.type == ReductionType::Controlled;
    // Scans that come when they will count as they do in the measurement.
    if (settings.triggerDevice.IsSet() || (reduced && !reduction.intervalSaving))
        return interval;

    const double usual = UsualSpacing(settings);
    // Times have no more precision than that.
    const auto settled = [&](double step) {
        return Agree(step, interval) ? interval : std::round(step * MicrosecondsPerSecond) / MicrosecondsPerSecond;
    };
    const std::optional<double> before = distance(0);
    // Alarms put further scans between those of interval saving.
    if (Agree(before, usual) || (before && ((reduced && *before < usual) || Agree(distance(-1), before))))
        return settled(*before);
    const std::optional<double> after = distance(1);
    if (Agree(before, after) || Agree(distance(2), after))
        return settled(*after);
    const std::optional<double> earlier = before ? distance(-1) : std::nullopt;
    // Two scans alone are sooner from a time with another interval than from around a jump.
    if (!reduced && before && !after && !earlier)
        return settled(*before);
    // A slow device delays a scan that is due to be saved by less than the saving interval, and no mean at all.
    if (reduced && !reduction.saveMeans && before && *before < 2 * usual)
        return settled(*before);
    return settled(std::min({usual, after.value_or(usual), earlier.value_or(usual)}));
}

} // namespace

bool HasUnequalSteps(const ProjectSettings& settings)
{
    const DataReduction& reduction = settings.reduction;
    return reduction.type == ReductionType::Controlled && reduction.intervalSaving && !settings.triggerDevice.IsSet() &&
           (reduction.saveMeans || reduction.alarmSaving || reduction.alwaysSaveFirstScan || reduction.partialSaving);
}

double FindRecordedStep(const ProjectSettings& settings, const ScanDistance& distance)
{
    const double spacing = FindSpacing(settings, distance);
    if (!HasUnequalSteps(settings) || settings.reduction.saveMeans)
        return spacing;
    // An alarm puts scans between the regular ones. Each stands for itself, and the time up to the first of them goes
    // to the regular scan before.
    const double interval = settings.interval.seconds;
    const auto isBetween = [regular = UsualSpacing(settings) * (1 - RelativeTolerance)](std::optional<double> step) {
        return step && *step < regular;
    };
    const std::optional<double> after = distance(1);
    return (isBetween(distance(0)) ? std::min(spacing, interval) : spacing) +
           (isBetween(after) ? std::max(*after - interval, 0.0) : 0);
}
