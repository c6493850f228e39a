#include "features/consumption/resource_analysis.h"

#include "common/busy.h"
#include "common/time/time_zone.h"
#include "engine/project/math/counter_wrap.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/reading/consumption.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/recording/reading/recorded_step.h"
#include "engine/project/recording/texts.h"
#include "features/analysis/recorded_pass.h"
#include "features/consumption/data_points.h"
#include "platform/stop_signal.h"

#include <QScopedValueRollback>

namespace {

constexpr int ScansPerReport = 256;
constexpr double ScansWorthProgress = 10000;
/// Ranges end with their last whole second, of which all belongs to them.
constexpr double RestOfLastSecond = 0.9999;

/// As summer time begins, the clock skips an hour that never was.
double SecondsBetween(TimeValue earlier, TimeValue later)
{
    const DaylightSavingPeriod summer = ComputeDaylightSavingPeriod(later);
    return later - earlier - (earlier < summer.start && later >= summer.start + summer.bias ? summer.bias : 0);
}

/// Whether the recording was interrupted before this scan.
bool BeginsSection(const RecordedDataReader& reader)
{
    return reader.BlockFlags().HasAny({BlockFlag::SectionStart, BlockFlag::PauseEnd});
}

/// What one channel has consumed since it was last asked.
class BarMeter {
public:
    BarMeter(const Channel& channel, double factor, const CounterThreshold& threshold)
        : m_position(channel.number - 1), m_isCounter(channel.settings.type == ChannelType::Integrator),
          m_maximum(channel.settings.integratorMaximum), m_factor(factor), m_threshold(threshold)
    {
    }

    /// A counter's reading ends the bar before it, so this comes before `Take`.
    void Read(const RecordedDataReader& reader)
    {
        m_value = ValueIn(reader);
        if (!m_isCounter || !m_value)
            return;
        if (m_last) {
            const double seconds = m_readingTime != 0 ? reader.Time() - m_readingTime : 0;
            const std::optional<double> top = m_wraps.Find(*m_last, *m_value, m_maximum, seconds);
            m_consumed += *m_value - *m_last + std::abs(top.value_or(0));
        }
        m_last = m_value;
        m_readingTime = reader.Time();
    }

    /// Whether it is a counter without a reading in this scan.
    bool LacksReading(const RecordedDataReader& reader) const { return m_isCounter && !ValueIn(reader); }

    /// A counter goes on from a reading before.
    void Recall(CounterReading reading)
    {
        m_last = reading.value;
        m_readingTime = reading.time;
    }
    void Watched(CounterWraps wraps) { m_wraps = wraps; }
    int Position() const { return m_position; }
    bool IsCounter() const { return m_isCounter; }

    /// A rate holds until the next scan. Within a bar, the last one stands in for those that are missing.
    void Hold(double seconds)
    {
        if (m_isCounter)
            return;
        if (m_value)
            m_last = m_value;
        m_consumed += m_last.value_or(0) * seconds;
    }

    double Take()
    {
        if (!m_isCounter)
            m_last.reset();
        return m_factor * std::exchange(m_consumed, 0);
    }

private:
    std::optional<double> ValueIn(const RecordedDataReader& reader) const
    {
        const ComputedValue& value = reader.Value(m_position);
        const bool ignored = m_isCounter && m_threshold.enabled && value.value <= m_threshold.value;
        return IsStatusValid(value.status) && !ignored ? std::optional(value.value) : std::nullopt;
    }

    int m_position;
    bool m_isCounter;
    double m_maximum;
    double m_factor;
    CounterThreshold m_threshold;
    std::optional<double> m_value;
    std::optional<double> m_last;
    TimeValue m_readingTime = 0; ///< 0 while that is not known
    CounterWraps m_wraps;
    double m_consumed = 0;
};

/// One computation. It reads each stretch of unfinished bars, and the scan after it.
class BarComputation {
public:
    BarComputation(CProject& project, const ResourceAnalysisInfo& analysis, TimeRange range, bool showProgress)
        : m_project(project), m_analysis(analysis), m_range(range), m_showProgress(showProgress)
    {
    }

    void ReadStretch(std::span<const RABar> bars, TimeValue end)
    {
        const TimeRange range{bars.front().start, end};
        if (m_cancelled)
            return;
        RecordedDataReader reader(m_project,
                                  {.range = range, .oneFileMore = true, .channels = m_analysis.channels.positions});
        const BlockSpans spans = AwaitSpans(reader, range);
        if (spans.empty() || !reader.SeekBlock(spans.front().first) || !reader.Next())
            return;
        if (m_showProgress && !m_window &&
            (range.last - range.first) / m_project.settings.interval.seconds > ScansWorthProgress)
            m_window.emplace(text::ScanningData, m_range.last - m_range.first);

        m_bars = bars;
        m_end = end;
        MakeMeters();
        std::vector<int> positions;
        std::ranges::transform(m_meters, std::back_inserter(positions), &BarMeter::Position);
        const auto wraps = WatchCounters(m_project, reader, positions, IgnoredCounters());
        for (std::size_t index = 0; index < m_meters.size(); ++index)
            m_meters[index].Watched(wraps[index]);
        for (BarMeter& meter : m_meters) {
            if (meter.LacksReading(reader))
                m_missing.push_back(&meter);
        }
        ReadScans(reader, spans.back().end);
    }

    std::vector<RADataPointInfo> Points() const
    {
        std::vector<RADataPointInfo> points;
        for (const auto& [start, point] : m_points)
            points.push_back(point);
        return points;
    }

private:
    void MakeMeters()
    {
        const SignedChannels& channels = m_analysis.channels;
        m_meters.clear();
        m_missing.clear();
        for (std::size_t place = 0; place < channels.positions.size(); ++place) {
            if (const int position = channels.positions[place]; position >= 0 && position < m_project.channels.Count())
                m_meters.emplace_back(m_project.channels[position], channels.Factor(place), m_analysis.ignoreCounters);
        }
    }

    /// What a counter has counted while it could not be read belongs to the bar in which it returns, wherever the
    /// computation begins. One that is missing in the first scan therefore goes on from the bar before, but only once
    /// it is back: for one that never answers, all earlier data would be read in vain.
    void RecallMissingReadings(const RecordedDataReader& scan)
    {
        const auto isMissing = [&scan](const BarMeter* meter) { return meter->LacksReading(scan); };
        const auto returned = std::ranges::partition(m_missing, isMissing);
        if (returned.empty())
            return;
        std::vector<int> positions;
        std::ranges::transform(returned, std::back_inserter(positions), &BarMeter::Position);
        const auto readings = FindEarlierReadings(m_project, positions, {0, m_bars.front().start}, IgnoredCounters());
        for (std::size_t index = 0; index < positions.size(); ++index) {
            if (readings[index])
                returned[index]->Recall(*readings[index]);
        }
        m_missing.erase(returned.begin(), returned.end());
    }

    std::optional<double> IgnoredCounters() const
    {
        const CounterThreshold& ignored = m_analysis.ignoreCounters;
        return ignored.enabled ? std::optional(ignored.value) : std::nullopt;
    }

    void ReadScans(RecordedDataReader& reader, std::int64_t endBlock)
    {
        const ProjectSettings& settings = m_project.settings;
        const bool weighs = HasUnequalSteps(settings) && !std::ranges::all_of(m_meters, &BarMeter::IsCounter);
        const bool hasMeans = weighs && settings.reduction.saveMeans;
        double step = weighs ? reader.Step() : settings.interval.seconds;
        const RABar* bar = BarAt(reader.Time() - (hasMeans ? step / 2 : 0));
        const auto enter = [&](const RABar* next) {
            if (next != bar)
                Book(std::exchange(bar, next), reader.Time());
        };
        for (std::int64_t scans = 1;; ++scans) {
            const TimeValue time = reader.Time();
            RecallMissingReadings(reader);
            for (BarMeter& meter : m_meters)
                meter.Read(reader);
            // A mean belongs to the bar that holds most of its time. Only after a break can that be any.
            if (hasMeans && BeginsSection(reader))
                enter(BarAt(time - step / 2));
            const RABar* next = BarAt(time);
            const bool endsBar = hasMeans && next != bar && time - step / 2 < (next ? next->start : m_end);
            if (endsBar)
                Hold(step);
            enter(next);
            if (!bar && reader.BlockNumber() >= endBlock)
                return;

            const bool goesOn = (scans % ScansPerReport != 0 || ReportProgress(time)) && reader.Next();
            // Nothing is known of the time in a gap, or when the clock was set back. Scans that only alarms bring stand
            // for themselves.
            if (!weighs && goesOn && reader.Time() >= time && !HasOnlyAlarmScans() && !BeginsSection(reader))
                step = SecondsBetween(time, reader.Time());
            if (!endsBar && (weighs || goesOn || scans > 1))
                Hold(step);
            if (!goesOn)
                return Book(bar, std::nullopt);
            if (weighs)
                step = reader.Step();
        }
    }

    void Hold(double seconds)
    {
        for (BarMeter& meter : m_meters)
            meter.Hold(seconds);
    }

    bool HasOnlyAlarmScans() const
    {
        const DataReduction& reduction = m_project.settings.reduction;
        return reduction.type == ReductionType::Controlled && !reduction.intervalSaving;
    }

    /// Null outside the stretch.
    const RABar* BarAt(TimeValue time) const
    {
        const auto after = std::ranges::upper_bound(m_bars, time, {}, &RABar::start);
        return after == m_bars.begin() || time > m_end ? nullptr : &*std::prev(after);
    }

    /// A bar is met twice when the clock was set back.
    void Book(const RABar* bar, std::optional<TimeValue> nextScan)
    {
        double consumed = 0;
        for (BarMeter& meter : m_meters)
            consumed += meter.Take();
        if (!bar)
            return;
        RADataPointInfo& point = m_points[bar->start];
        point = {bar->key, point.total + consumed, nextScan && *nextScan > bar->start};
    }

    bool ReportProgress(TimeValue time)
    {
        if (m_window)
            m_cancelled = !m_window->Update(time - m_range.first);
        else
            PumpOneMessage();
        m_cancelled = m_cancelled || m_project.document.closing || platform::IsStopRequested();
        return !m_cancelled;
    }

    CProject& m_project;
    const ResourceAnalysisInfo& m_analysis;
    const TimeRange m_range;
    const bool m_showProgress;
    std::span<const RABar> m_bars;
    TimeValue m_end = 0;
    std::vector<BarMeter> m_meters;
    std::vector<BarMeter*> m_missing; ///< counters that have had no reading yet
    std::map<TimeValue, RADataPointInfo> m_points;
    std::optional<BusyWindow> m_window;
    bool m_cancelled = false;
};

int RevisionOf(const ResourceAnalysisInfo& analysis)
{
    const std::scoped_lock lock(RADataPointsLock());
    return analysis.state->revision;
}

void ComputeUnfinishedBars(CProject& project, const ResourceAnalysisInfo& analysis, std::span<const RABar> bars,
                           TimeRange range, bool showProgress)
{
    const int revision = RevisionOf(analysis);
    const RADataPointMap known = GetDataPoints(analysis);
    const auto isFinished = [&](const RABar& bar) { return known.value(bar.key).complete; };
    const auto lacksFormula = [&](int position) {
        return position < project.channels.Count() && LacksFormula(project, position + 1);
    };
    // Bars without its values would be kept as finished.
    if (std::ranges::all_of(bars, isFinished) || std::ranges::any_of(analysis.channels.positions, lacksFormula))
        return;
    if (project.settings.autoFile.IsOn())
        ScanAutoFiles(project, {.progress = showProgress});

    BarComputation computation(project, analysis, range, showProgress);
    for (auto first = bars.begin(); (first = std::find_if_not(first, bars.end(), isFinished)) != bars.end();) {
        const auto end = std::find_if(first, bars.end(), isFinished);
        computation.ReadStretch({first, end}, (end == bars.end() ? range.last : end->start - 1) + RestOfLastSecond);
        first = end;
    }

    const std::scoped_lock lock(RADataPointsLock());
    if (const auto points = computation.Points(); !points.empty() && RevisionOf(analysis) == revision) {
        StoreDataPoints(analysis, points);
        project.document.dataPointsDirty = true;
    }
}

} // namespace

std::optional<QStringList> ResourceAnalysis(CProject& project, ResourceAnalysisInfo analysis, TimeRange range,
                                            RAComputation mode)
{
    if (!project.HasRecordedData())
        UpdateDataFileInfo(project);
    if (!project.HasRecordedData() || CountPeriods(analysis, range.first) == 0 || analysis.state->busy)
        return std::nullopt;

    const QScopedValueRollback busy(analysis.state->busy, true);
    const ProjectUse use(project);
    FollowCounters(project, analysis);
    const std::vector<RABar> bars = ListBars(analysis, range);
    if (mode != RAComputation::ListOnly) {
        ComputeUnfinishedBars(project, analysis, bars, range, mode == RAComputation::WithProgress);
        // An edit may have asked for another run meanwhile.
        if (analysis.state->nextRunTime != RAState::DueAtOnce)
            ScheduleNextRun(analysis);
    }

    const RADataPointMap points = GetDataPoints(analysis);
    QStringList keys;
    for (const RABar& bar : bars) {
        if (points.contains(bar.key))
            keys.append(bar.key);
    }
    return keys.isEmpty() || project.document.closing ? std::nullopt : std::optional(keys);
}

ResourceAnalysisInfo* FindAnalysis(CProject& project, const QString& name, Qt::CaseSensitivity sensitivity)
{
    for (ResourceAnalysisInfo& analysis : project.settings.analyses) {
        if (analysis.name.compare(name, sensitivity) == 0)
            return &analysis;
    }
    return nullptr;
}

ResourceAnalysisInfo* FindAnalysis(CProject& project, const ResourceAnalysisInfo& copy)
{
    std::vector<ResourceAnalysisInfo>& analyses = project.settings.analyses;
    const auto same = std::ranges::find(analyses, copy.state, &ResourceAnalysisInfo::state);
    return same != analyses.end() ? &*same : FindAnalysis(project, copy.name);
}
