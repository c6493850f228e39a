#include "features/trend/paint/curves/recorded_source.h"

#include "common/numbers/numeric.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/trend/paint/curves/curve_set.h"
#include "features/trend/paint/curves/curve_source.h"
#include "features/trend/paint/curves/recorded_alarms.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"

#include <algorithm>

namespace {

/// Scans to a pixel, by the accuracy level of Fast display.
constexpr std::array FastDisplayDensity{1, 2, 3, 4, 5, 10, 25, 50};
constexpr int FewestScansDrawn = 1000;
/// Points that are this many scan intervals apart are joined only under Fast display.
constexpr int LongestJoin = 100;
/// From this step on, seeking is cheaper than passing over the blocks.
constexpr int StepWorthSeeking = 500;
constexpr int ValuesPerClockCheck = 4096;

bool HasFormulas(const CProject& project)
{
    return std::ranges::any_of(project.channels,
                               [](const Channel& c) { return !c.prepared.compiledFormula.isEmpty(); });
}

bool IsBand(TrendFileKind kind)
{
    return kind == TrendFileKind::Band || kind == TrendFileKind::UpperBand || kind == TrendFileKind::LowerBand;
}

/// Draws one file, or one range of automatic files.
class FilePass {
public:
    FilePass(GraphState& state, CurveSet& curves, const TrendFile& file, bool isMainFile)
        : m_state(state), m_curves(curves), m_file(file), m_origin(isMainFile ? AxisOrigin(state) : file.start),
          m_shift(AxisOrigin(state) - m_origin), m_interval(state.project.settings.interval.seconds),
          m_longestGap(Startup()->graphJoinFactor * m_interval),
          m_longestJoin(state.Has(GraphDisplayFlag::FastDisplay) ? HUGE_VAL : LongestJoin * m_interval),
          m_range(RangeToDraw()), m_alarms(MakeAlarms()), m_reader(state.project, ReaderOptions()),
          m_step(ThinningStep(state, m_reader.BlockCount())),
          m_seeks(m_step >= StepWorthSeeking && !HasFormulas(state.project))
    {
        ChooseStrokes();
        curves.Restart();
        // One scan more on either side, so that the curves reach the edges.
        const BlockSpan blocks = FindEnclosingBlocks(m_reader, m_range);
        m_firstBlock = std::max(blocks.first - 1, std::min(m_reader.FindTime(file.start), blocks.first));
        m_endBlock = std::min(blocks.end + 1, m_reader.BlockCount());
        const std::int64_t last = std::max<std::int64_t>(m_reader.BlockCount() - 1, 0);
        m_reader.SeekBlock(state.IsProfile() ? std::min(m_firstBlock + state.profileBlock, last) : m_firstBlock);
    }

    /// False when the time is up before the end.
    bool Draw(QPainter& painter, CurveSource::Clock::time_point deadline)
    {
        if (!m_reader.CatchUp(deadline))
            return false;
        if (!m_state.IsProfile())
            return DrawCurves(painter, deadline);
        DrawProfile(painter);
        return true;
    }

    double Done() const
    {
        const double done = m_reader.BlockNumber() - m_firstBlock;
        return std::clamp(done / std::max<double>(m_endBlock - m_firstBlock, 1), 0.0, 1.0);
    }

private:
    bool DrawCurves(QPainter& painter, CurveSource::Clock::time_point deadline)
    {
        TrendCurvePainter curvePainter = m_curves.MakePainter(painter);
        const std::int64_t blocksPerCheck = ValuesPerClockCheck / std::max(m_state.channelCount, 1) + 1;
        std::int64_t nextCheck = m_reader.BlockNumber() + blocksPerCheck;
        while (m_reader.NextBlock()) {
            if (m_reader.DecodeBlock()) {
                m_reader.Evaluate();
                if (!DrawScan(curvePainter))
                    break;
                if (m_step > 1)
                    SkipBlocks();
            }
            if (m_reader.BlockNumber() >= nextCheck) {
                if (CurveSource::Clock::now() >= deadline)
                    return false;
                nextCheck = m_reader.BlockNumber() + blocksPerCheck;
            }
        }
        return true;
    }

    void DrawProfile(QPainter& painter)
    {
        if (!m_reader.Next())
            return;
        SetValues();
        std::optional<float> reference;
        if (const int number = m_state.profileReferenceChannel;
            number >= 1 && number <= m_state.channelCount && IsStatusValid(m_reader.Value(number - 1).status))
            reference = m_reader.Value(number - 1).value;
        m_curves.DrawProfile(painter, m_reader.Time(), reference);
    }

    /// In the file's own times.
    TimeRange RangeToDraw() const
    {
        if (!m_state.HasTimeAxis())
            return {m_file.start, m_file.end};
        const TimeRange shown = VisibleTimes(m_state);
        return {std::max(shown.first - m_shift, m_file.start), std::min(shown.last - m_shift, m_file.end)};
    }

    std::optional<RecordedAlarms> MakeAlarms() const
    {
        if (m_file.kind != TrendFileKind::Data || m_state.Has(GraphDisplayFlag::DAFLimits))
            return std::nullopt;
        return std::make_optional<RecordedAlarms>(m_state.project, m_curves.Positions(),
                                                  m_state.alarmHistory ? &*m_state.alarmHistory : nullptr);
    }

    ReadOptions ReaderOptions() const
    {
        const bool all = m_state.IsProfile() || (m_alarms && m_alarms->NeedsAllChannels());
        return {.file = m_file.path,
                .range = TimeRange{m_file.start, m_file.end},
                .channels = all ? std::vector<int>() : m_curves.Positions()};
    }

    void ChooseStrokes()
    {
        const std::span<const CurveSet::Curve> curves = m_curves.Curves();
        for (int index = 0; m_alarms && index < std::ssize(curves); ++index) {
            if (m_alarms->CanAlarm(index))
                m_alarmCurves.push_back(index);
        }
        for (const CurveSet::Curve& curve : curves)
            curve.Use(curve.normal);
        if (m_file.kind != TrendFileKind::Reference)
            return;
        m_referenceStroke = m_curves.MakeStroke(m_state.project.settings.referenceFile.color, 0);
        for (const CurveSet::Curve& curve : curves) {
            curve.Use(m_referenceStroke);
            curve.record->symbolColor = m_referenceStroke.color;
        }
    }

    void SetValues()
    {
        const std::span<const CurveSet::Curve> curves = m_curves.Curves();
        const ComputedValue* const values = m_reader.Values().data();
        for (const CurveSet::Curve& curve : curves)
            curve.SetValue(values[curve.position].value, values[curve.position].status);
        if (m_alarmCurves.empty())
            return;
        m_alarms->BeginScan(m_reader);
        for (const int index : m_alarmCurves) {
            const CurveSet::Curve& curve = curves[index];
            const int level = m_alarms->LevelOf(index, values[curve.position]);
            curve.Use(level < 0 ? curve.normal : curve.levels[level]);
        }
    }

    void SetBands()
    {
        const DAFInfo* file = ShownDAF(m_state);
        const DAFZoneInfo* zone = file ? FindDAFZone(*file, m_reader.Time() - m_file.start) : nullptr;
        for (const CurveSet::Curve& curve : m_curves.Curves()) {
            const DAFChannelInfo* tolerances = FindDAFTolerances(zone, curve.position);
            const bool valid = tolerances && curve.record->status.Has(CurveStatus::Valid);
            const auto reference = static_cast<float>(curve.record->value);
            const auto setBand = [&](DAFSide side) {
                curve.SetBand(side, valid ? std::optional(DAFBandValue(*tolerances, side, reference)) : std::nullopt);
            };
            curve.record->status.Set(CurveStatus::Suppressed);
            if (m_file.kind != TrendFileKind::LowerBand)
                setBand(DAFSide::Upper);
            if (m_file.kind != TrendFileKind::UpperBand)
                setBand(DAFSide::Lower);
        }
    }

    bool Joins(TimeValue time) const
    {
        const double gap = time - m_lastTime;
        const bool afterBreak = m_reader.BlockFlags().HasAny({BlockFlag::SectionStart, BlockFlag::PauseEnd});
        return gap >= 0 && gap < m_longestJoin && !(afterBreak && gap > m_longestGap);
    }

    /// False at the end of the range.
    bool DrawScan(TrendCurvePainter& painter)
    {
        const TimeValue time = m_reader.Time();
        // A clock that was set back leaves later times before the last block.
        const bool beyond = time > m_range.last && m_reader.BlockNumber() + 1 >= m_endBlock;
        if (beyond && time > m_file.end)
            return false;
        double x = TimeToAxis(m_state, time, m_origin);
        if (m_state.displayType == DisplayType::AbsoluteTime)
            x += m_shift;
        if (m_state.IsXY()) {
            const ComputedValue& value = m_reader.Value(m_curves.Positions().back());
            if (!IsStatusValid(value.status))
                return !beyond;
            x = value.value;
        }
        SetValues();
        if (IsBand(m_file.kind))
            SetBands();
        m_curves.DrawScan(painter, x, time, Joins(time));
        m_lastTime = time;
        return !beyond;
    }

    /// The last scan is always drawn.
    void SkipBlocks()
    {
        const std::int64_t next = std::min(m_reader.BlockNumber() + m_step, m_endBlock - 1);
        if (m_seeks && next > m_reader.BlockNumber())
            m_reader.SeekBlock(next);
        while (m_reader.BlockNumber() + 1 < next && m_reader.NextBlock()) {
        }
    }

    GraphState& m_state;
    CurveSet& m_curves;
    const TrendFile m_file;
    const TimeValue m_origin; ///< the time of this file that lies on the origin of the axis
    const double m_shift;
    const double m_interval;
    const double m_longestGap;
    const double m_longestJoin;
    const TimeRange m_range;
    std::optional<RecordedAlarms> m_alarms;
    RecordedDataReader m_reader;
    const std::int64_t m_step;
    const bool m_seeks;
    std::int64_t m_firstBlock = 0;
    std::int64_t m_endBlock = 0;
    std::vector<int> m_alarmCurves;
    CurveSet::Stroke m_referenceStroke;
    TimeValue m_lastTime = 0;
};

class RecordedSource : public CurveSource {
public:
    explicit RecordedSource(GraphState& state) : m_state(state), m_curves(state), m_files(ListDataFiles(state)) {}

    Result Draw(QPainter& painter, Clock::time_point deadline) override
    {
        if (m_curves.Curves().empty())
            return Result::Done;
        for (; m_next < std::ssize(m_files); ++m_next) {
            if (!m_pass)
                m_pass.emplace(m_state, m_curves, m_files[m_next], m_next == 0 && !m_state.compareMode);
            if (!m_pass->Draw(painter, deadline))
                return Result::More;
            m_pass.reset();
        }
        return Result::Done;
    }

    void SkipToEnd() override
    {
        m_pass.reset();
        m_next = static_cast<int>(m_files.size());
    }

    int Progress() const override
    {
        return m_files.empty() ? 100 : TruncateToInt(100 * (m_next + (m_pass ? m_pass->Done() : 0)) / m_files.size());
    }

private:
    GraphState& m_state;
    CurveSet m_curves;
    const std::vector<TrendFile> m_files;
    int m_next = 0;
    std::optional<FilePass> m_pass;
};

} // namespace

std::int64_t ThinningStep(const GraphState& state, std::int64_t blockCount)
{
    const ProjectSettings& settings = state.project.settings;
    // Reduced data is not evenly spaced, and a changed-value block builds on those before it.
    const bool complete =
        settings.reduction.type == ReductionType::Off && settings.format.saveMode == SaveMode::FixedBlocks;
    if (!state.Has(GraphDisplayFlag::FastDisplay) || !complete || state.IsProfile())
        return 0;
    const double seconds =
        state.IsXY() ? state.endTime - state.startTime : VisibleRange(state).Span() * SecondsPerAxisUnit(state);
    const int level = std::clamp<int>(Settings()->display.fastDisplayAccuracy, 0, FastDisplayDensity.size() - 1);
    std::int64_t step = TruncateToInt64(seconds / settings.interval.seconds) /
                        std::max(state.MainChart().layout.plotWidth, 1) / FastDisplayDensity[level];
    while (step > blockCount / FewestScansDrawn)
        step /= 2;
    return step;
}

std::unique_ptr<CurveSource> MakeRecordedSource(GraphState& state)
{
    return std::make_unique<RecordedSource>(state);
}
