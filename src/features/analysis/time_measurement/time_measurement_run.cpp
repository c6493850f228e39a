#include "features/analysis/time_measurement/time_measurement_run.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "engine/project/recording/texts.h"
#include "features/analysis/recorded_pass.h"
#include "features/analysis/time_measurement/texts.h"
#include "features/analysis/time_measurement/time_measurement_file.h"

#include <algorithm>
#include <cmath>

namespace {

/// One side of a comparison.
struct Operand {
    std::optional<int> position = {}; ///< none for the constant
    bool beforeFormula = false;
    float constant = 0;

    ScanChannelInfo ValueIn(const RecordedDataReader& reader) const
    {
        if (!position)
            return {.value = constant};
        return (beforeFormula ? reader.StoredValues() : reader.Values())[*position].AsSlot();
    }
};

struct Comparison {
    Operand left;
    TMOperator relation;
    Operand right;

    bool HoldsIn(const RecordedDataReader& reader) const
    {
        const ScanChannelInfo a = left.ValueIn(reader);
        const ScanChannelInfo b = right.ValueIn(reader);
        if (!a.IsValid() || !b.IsValid())
            return false;
        switch (relation) {
        case TMOperator::Equal:
            return a.value == b.value;
        case TMOperator::NotEqual:
            return a.value != b.value;
        case TMOperator::AtLeast:
            return a.value >= b.value;
        case TMOperator::AtMost:
            return a.value <= b.value;
        case TMOperator::Above:
            return a.value > b.value;
        case TMOperator::Below:
            return a.value < b.value;
        }
        return false;
    }
};

struct Timer {
    TMInfo* measurement;
    Comparison start;
    Comparison stop;

    void Watch(const RecordedDataReader& reader) const
    {
        if (measurement->state == TMState::NotStarted && start.HoldsIn(reader)) {
            measurement->state = TMState::Started;
            measurement->startTime = reader.Time();
        }
        if (measurement->state == TMState::Started && stop.HoldsIn(reader)) {
            measurement->state = TMState::Stopped;
            measurement->stopTime = reader.Time();
        }
    }
};

std::optional<Operand> ResolveChannel(const CProject& project, const QString& reference)
{
    const Channel* channel = project.channels.Find(LeadingInt(reference.mid(1)));
    if (!channel)
        return std::nullopt;
    return Operand{.position = channel->number - 1,
                   .beforeFormula =
                       !reference.startsWith(u'M', Qt::CaseInsensitive) && !channel->settings.formula.isEmpty()};
}

std::optional<Comparison> Resolve(const CProject& project, const TMCondition& condition)
{
    const std::optional<Operand> left = ResolveChannel(project, condition.operand);
    const std::optional<Operand> right =
        IsChannelReference(condition.value) ? ResolveChannel(project, condition.value)
                                            : Operand{.constant = static_cast<float>(ParseFloatValue(condition.value))};
    return left && right ? std::optional(Comparison{*left, condition.comparison, *right}) : std::nullopt;
}

/// Marks the active measurements that get no timer as invalid.
std::vector<Timer> PrepareTimers(const CProject& project, std::vector<TMInfo>& measurements)
{
    std::vector<Timer> timers;
    for (TMInfo& measurement : measurements) {
        if (!measurement.active)
            continue;
        const std::optional<Comparison> start = Resolve(project, measurement.start);
        const std::optional<Comparison> stop = Resolve(project, measurement.stop);
        measurement.invalid = !start || !stop ||
                              (measurement.start.operand.startsWith(u'X', Qt::CaseInsensitive) &&
                               !project.channels[*start->left.position].IsStored());
        if (!measurement.invalid)
            timers.push_back({&measurement, *start, *stop});
    }
    return timers;
}

QString FormatDuration(double seconds)
{
    // Rounded first, or the difference of two clock values may show as "0h00m60s".
    constexpr std::int64_t TicksPerSecond = 10'000;
    constexpr std::int64_t TicksPerMinute = 60 * TicksPerSecond;
    constexpr std::int64_t TicksPerHour = 60 * TicksPerMinute;
    const std::int64_t ticks = std::llround(seconds * TicksPerSecond);
    return Format("%dh%02dm%02gs", ticks / TicksPerHour, ticks % TicksPerHour / TicksPerMinute,
                  static_cast<double>(ticks % TicksPerMinute) / TicksPerSecond);
}

} // namespace

bool RunTimeMeasurement(CProject& project, const QString& path, TimeRange range)
{
    std::optional<std::vector<TMInfo>> measurements = LoadTimeMeasurements(path);
    if (!measurements)
        return false;
    project.statistics.timeMeasurements = *measurements;
    RecordedDataReader reader(project, {.file = project.files.dataFile});
    if (!reader.HasData()) {
        ServiceMessage(text::RecordedFileGone);
        return false;
    }
    const bool isWhole = range.first == 0 && range.last == 0;
    if (isWhole)
        range = {0, TimeValueLimit};

    const std::vector<Timer> timers = PrepareTimers(project, *measurements);
    const auto isStopped = [](const Timer& timer) { return timer.measurement->state == TMState::Stopped; };
    RecordedPass pass(project, reader, range, text::Analyzing);
    TimeValue lastScan = 0;
    while (!std::ranges::all_of(timers, isStopped) && pass.Next()) {
        // The end of summer time sets the clock back, and the start of the timers that run with it.
        const bool setBack = reader.Time() < lastScan;
        for (const Timer& timer : timers) {
            if (setBack && !isStopped(timer))
                timer.measurement->startTime -= lastScan - reader.Time() + project.settings.interval.seconds;
            timer.Watch(reader);
        }
        lastScan = reader.Time();
    }
    // A timer that still runs counts as far as the data were looked at.
    for (const Timer& timer : timers) {
        if (!isStopped(timer))
            timer.measurement->stopTime = isWhole || pass.IsCancelled() ? lastScan : range.last;
    }
    project.statistics.timeMeasurements = std::move(*measurements);
    return true;
}

std::optional<double> MeasuredDuration(const TMInfo& measurement)
{
    if (!measurement.active || measurement.invalid || measurement.state == TMState::NotStarted)
        return std::nullopt;
    return measurement.stopTime - measurement.startTime;
}

QStringList TimeMeasurementResultLines(const CProject& project)
{
    QStringList lines;
    int number = 0;
    for (const TMInfo& measurement : project.statistics.timeMeasurements) {
        ++number;
        if (!measurement.active)
            continue;
        const std::optional<double> duration = MeasuredDuration(measurement);
        const QString result =
            duration ? FormatDuration(*duration)
                     : LoadResourceText(measurement.invalid ? text::TimerChannelInvalid : text::TimerNotStarted);
        lines += Format("%02d: %s %s", number, result, measurement.comment);
    }
    return lines;
}
