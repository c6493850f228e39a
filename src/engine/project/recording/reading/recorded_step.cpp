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

} // namespace

double FindRecordedStep(const ProjectSettings& settings, bool startsMeasurement, const ScanDistance& distance)
{
    const double interval = settings.interval.seconds;
    const DataReduction& reduction = settings.reduction;
    const bool reduced = reduction.type == ReductionType::Controlled;
    // Scans that come when they will count as they do in the measurement.
    if (settings.triggerDevice.IsSet() || (reduced && (!reduction.intervalSaving || startsMeasurement)))
        return interval;

    const double usual =
        reduced ? std::max(reduction.interval * SecondsPerUnit(reduction.intervalUnit), interval) : interval;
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
    return settled(std::min({usual, after.value_or(usual), earlier.value_or(usual)}));
}
