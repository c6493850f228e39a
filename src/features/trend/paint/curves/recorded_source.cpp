#include "features/trend/paint/curves/recorded_source.h"

#include "common/connector.h"
#include "common/numbers/numeric.h"
#include "common/system/ordered_work.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/trend/paint/charts/graph_texts.h"
#include "features/trend/paint/curves/curve_set.h"
#include "features/trend/paint/curves/curve_source.h"
#include "features/trend/paint/curves/recorded_alarms.h"
#include "features/trend/paint/curves/stretch_reader.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"

#include <algorithm>
#include <limits>

namespace {

/// Scans to a pixel, by the accuracy level of Fast display.
constexpr std::array FastDisplayDensity{1, 2, 3, 4, 5, 10, 25, 50};
constexpr int FewestScansDrawn = 1000;
/// Points that are this many saving intervals apart are joined only where scans may be left out.
constexpr int LongestJoin = 100;
/// From this step on, seeking is cheaper than passing over the blocks.
constexpr int StepWorthSeeking = 500;
constexpr int ValuesPerClockCheck = 4096;
constexpr std::chrono::milliseconds LongBeginning{15};
/// Getting ready to draw so many curves takes a while.
constexpr std::size_t ManyCurves = 1000;

// The values of a stretch, which is what one thread reads at a time. Less data are not worth several threads.
constexpr std::int64_t FewestValues = 8192;
constexpr std::int64_t MostValues = 65536;
constexpr std::int64_t StretchesWanted = 128;
/// Where each stretch builds on the one before, fewer and longer ones spare the threads much waiting for each other.
constexpr std::int64_t LongerInOrder = 4;
/// In an XY display it takes longer to look for what fewer lines cover than to draw them.
constexpr std::int64_t FewestScansCovered = 64;

bool HasFormulas(const CProject& project)
{
    return std::ranges::any_of(project.channels,
                               [](const Channel& c) { return !c.prepared.compiledFormula.isEmpty(); });
}

/// By Fast display in a window, and by an option of its own on paper.
bool MayLeaveOutScans(const GraphState& state)
{
    return state.IsPrinting() ? state.printOptions.optionBit : state.Has(GraphDisplayFlag::FastDisplay);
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
          m_longestGap(Startup()->graphJoinFactor * SavingInterval(state.project.settings)),
          m_longestJoin(MayLeaveOutScans(state) ? HUGE_VAL : LongestJoin * SavingInterval(state.project.settings)),
          m_range(RangeToDraw()), m_alarms(MakeAlarms()), m_reader(state.project, ReaderOptions()),
          m_step(ThinningStep(state, m_reader.Blocks().Count())),
          m_seeks(m_step >= StepWorthSeeking && !HasFormulas(state.project))
    {
        ChooseStrokes();
        curves.Restart();
        // One scan more on either side, so that the curves reach the edges.
        const BlockSpan blocks = FindEnclosingBlocks(m_reader.Blocks(), m_range);
        m_firstBlock = std::max(blocks.first - 1, std::min(m_reader.Blocks().FindTime(file.start), blocks.first));
        m_endBlock = std::min(blocks.end + 1, m_reader.Blocks().Count());
        const std::int64_t last = std::max<std::int64_t>(m_reader.Blocks().Count() - 1, 0);
        m_reader.SeekBlock(state.IsProfile() ? std::min(m_firstBlock + state.profileBlock, last) : m_firstBlock);
        m_readsInParallel = CanReadInParallel();
    }

    /// False when the time is up before the end.
    bool Draw(CurveSource::Clock::time_point deadline)
    {
        if (!m_reader.CatchUp(deadline))
            return false;
        if (!m_state.IsProfile())
            return DrawCurves(deadline);
        DrawProfile();
        return true;
    }

    bool HasAltered() const { return m_hasAltered; }

    double Done() const
    {
        const double done = (m_stretches ? StretchStart(m_taken) : m_reader.BlockNumber()) - m_firstBlock;
        return std::clamp(done / std::max<double>(m_endBlock - m_firstBlock, 1), 0.0, 1.0);
    }

private:
    bool DrawCurves(CurveSource::Clock::time_point deadline)
    {
        if (std::exchange(m_readsInParallel, false)) {
            PlanStretches();
            if (m_curves.Curves().size() > ManyCurves && CurveSource::Clock::now() >= deadline)
                return false;
        }
        if (m_stretches && !DrawStretches(deadline))
            return false;
        const std::int64_t blocksPerCheck = ValuesPerClockCheck / std::max(m_state.channelCount, 1) + 1;
        std::int64_t nextCheck = m_reader.BlockNumber() + blocksPerCheck;
        while (m_reader.NextBlock()) {
            if (m_reader.DecodeBlock()) {
                m_reader.Evaluate();
                if (!DrawScan())
                    break;
                if (m_step > 1)
                    SkipBlocks();
            } else {
                m_hasAltered = m_afterAltered = true;
            }
            if (m_reader.BlockNumber() >= nextCheck) {
                if (CurveSource::Clock::now() >= deadline)
                    return false;
                nextCheck = m_reader.BlockNumber() + blocksPerCheck;
            }
        }
        return true;
    }

    /// The plug-in gets the scans one by one, on this thread.
    bool CanReadInParallel() const
    {
        return !m_state.IsProfile() && m_step <= 1 && !IsBand(m_file.kind) && m_reader.HasData() &&
               !Connected<PluginHooks>().HasValueHook() &&
               (m_endBlock - m_firstBlock) * std::ssize(m_curves.Curves()) > FewestValues;
    }

    void PlanStretches()
    {
        const TrendCurvePainter& painter = m_curves.Painter();
        const std::span<const CurveSet::Curve> curves = m_curves.Curves();
        const auto hasSymbols = [](const CurveSet::Curve& curve) { return curve.record->symbol != CurveSymbol::None; };
        m_plan = {.files = m_reader.Blocks().Files(),
                  .positions = {},
                  .xPosition = m_state.IsXY() ? std::optional(m_curves.Positions().back()) : std::nullopt,
                  .referenced = m_alarms ? m_alarms->Referenced() : std::vector<int>(),
                  .firstBlock = m_firstBlock,
                  .hasChangedValues = m_state.project.settings.format.saveMode == SaveMode::ChangedValues,
                  .alarms = m_alarmCurves.empty() ? nullptr : &*m_alarms,
                  .toAxis = [this](TimeValue time) { return PlaceOnAxis(time); },
                  .joins = [this](TimeValue last, const ScanStretch::Scan& scan) { return Joins(last, scan); },
                  .connects = m_state.Has(GraphDisplayFlag::ConnectPoints),
                  .thins = !m_state.IsXY() || (std::ranges::none_of(m_state.ShownScreens(), &GraphScreen::IsDigital) &&
                                               std::ranges::none_of(curves, hasSymbols)),
                  .notes = {},
                  .halfInterval = m_interval / 2,
                  .painter = &painter,
                  .chain = &m_chain,
                  .scales = {},
                  .lowest = {},
                  .symbols = {},
                  .images = {}};
        m_chain.carried.assign(m_reader.StoredValues().begin(), m_reader.StoredValues().end());
        for (const CurveSet::Curve& curve : curves) {
            m_plan.scales.push_back(painter.ScalesOf(m_plan.positions.size()));
            const bool isLogarithmic = std::ranges::any_of(m_plan.scales.back(), &CurveScale::logarithmic);
            m_plan.lowest.push_back(isLogarithmic ? std::numeric_limits<double>::denorm_min() : -HUGE_VAL);
            m_plan.symbols.push_back(hasSymbols(curve));
            m_plan.images.push_back(painter.ImageFor(m_plan.positions.size()));
            m_plan.positions.push_back(curve.position);
            for (const CurveNote& note : curve.record->notes)
                m_plan.notes.push_back(note.time);
        }
        std::ranges::sort(m_plan.notes);

        // The last block is left to the reader, which knows where the range ends.
        const std::int64_t blocks = m_endBlock - 1 - m_firstBlock;
        std::int64_t values = std::clamp(blocks * std::ssize(curves) / StretchesWanted, FewestValues, MostValues);
        if (m_plan.NeedsOrder())
            values *= LongerInOrder;
        m_blocksPerFlush = TrendCurvePainter::MostSamples(curves.size());
        if (m_state.IsXY()) {
            // The more scans are covered at once, the fewer lines are left. Otherwise all remain, and take much room.
            m_plan.thins &= m_blocksPerFlush >= FewestScansCovered;
            const bool covers = m_plan.thins && std::ranges::none_of(m_plan.images, &QSize::isEmpty);
            values = covers ? m_blocksPerFlush * std::ssize(curves) : FewestValues;
        }
        m_stretchesPerFlush = std::max<std::int64_t>(m_blocksPerFlush * std::ssize(curves) / values, 1);
        std::int64_t count = 0;
        while (StretchStart(count) < m_endBlock - 1)
            ++count;
        for (int thread = 0; thread < OrderedWork::ThreadCount(); ++thread)
            m_stretchReaders.push_back(std::make_unique<StretchReader>(m_state.project, m_plan));
        m_results.resize(OrderedWork::SlotCount());
        m_reader.Select(DecodedPart::Ordered);
        m_stretches.emplace(count, [this](int thread, std::int64_t part, int slot) {
            const BlockSpan span{StretchStart(part), std::min(StretchStart(part + 1), m_endBlock - 1)};
            m_stretchReaders[thread]->Read(span, m_results[slot],
                                           [&](const auto& work) { m_stretches->DoInTurn(part, work); });
        });
    }

    /// The painter flushes at the end of a stretch.
    std::int64_t StretchStart(std::int64_t part) const
    {
        return m_firstBlock + part / m_stretchesPerFlush * m_blocksPerFlush +
               part % m_stretchesPerFlush * m_blocksPerFlush / m_stretchesPerFlush;
    }

    bool DrawStretches(CurveSource::Clock::time_point deadline)
    {
        const bool finished = m_stretches->Run([&](std::int64_t part, int slot) {
            DrawStretch(m_results[slot]);
            m_taken = part + 1;
            return CurveSource::Clock::now() < deadline;
        });
        if (!finished)
            return false;
        m_stretches.reset();
        m_reader.Select(DecodedPart::All);
        m_reader.SeekBlock(m_endBlock - 1);
        return true;
    }

    void DrawStretch(const ScanStretch& stretch)
    {
        TrendCurvePainter& painter = m_curves.Painter();
        const std::span<const CurveSet::Curve> curves = m_curves.Curves();
        const auto use = [this](const CurveSet::Curve& curve, int level) {
            if (!m_alarmCurves.empty())
                UseLevel(curve, level);
        };
        auto layer = stretch.layers.begin();
        std::span<const QLine> lines = stretch.lines;
        std::size_t sample = 0;
        for (const ScanStretch::Scan& scan : stretch.scans) {
            for (int index = 0; index < scan.layerCount; ++index, ++layer) {
                use(curves[layer->curve], layer->level);
                if (layer->dots)
                    painter.AddDots(layer->curve, layer->scale, lines.first(layer->lineCount));
                else if (m_plan.xPosition)
                    painter.AddLines(layer->curve, layer->scale, lines.first(layer->lineCount));
                else
                    painter.AddRuns(layer->curve, layer->scale, lines.first(layer->lineCount));
                lines = lines.subspan(layer->lineCount);
            }
            for (const CurveSet::Curve& curve : curves) {
                const int level = stretch.levels[sample];
                curve.SetValue(stretch.values[sample++],
                               StatusByte(level == ScanStretch::NoValue ? ValueStatus::NoData : ValueStatus::Valid));
                use(curve, level);
            }
            const bool isCut = std::exchange(m_afterAltered, false);
            if (scan.leftOut > 0)
                m_curves.PassScans(scan.x, scan.leftOut + 1);
            else
                m_curves.DrawScan(scan.x, scan.time, !isCut && Joins(m_lastTime, scan));
            m_lastTime = scan.time;
        }
        if (stretch.alarms)
            m_alarms->GoOnAfter(*stretch.alarms);
        m_afterAltered |= stretch.endsAltered;
        m_hasAltered |= stretch.hasAltered;
    }

    void DrawProfile()
    {
        if (!m_reader.Next())
            return;
        SetValues();
        std::optional<float> reference;
        if (const int number = m_state.profileReferenceChannel;
            number >= 1 && number <= m_state.channelCount && IsStatusValid(m_reader.Value(number - 1).status))
            reference = m_reader.Value(number - 1).value;
        m_curves.DrawProfile(m_reader.Time(), reference);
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
        std::vector<int> channels;
        if (!m_state.IsProfile()) {
            channels = m_curves.Positions();
            if (m_alarms)
                channels.insert(channels.end(), m_alarms->Referenced().begin(), m_alarms->Referenced().end());
        }
        return {.file = m_file.path, .range = TimeRange{m_file.start, m_file.end}, .channels = std::move(channels)};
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
        m_alarms->BeginScan(m_reader.Time(), m_alarms->FollowsCurves() ? m_reader.SectionStart() : 0, m_reader.Values(),
                            m_reader.StoredValues());
        for (const int index : m_alarmCurves)
            UseLevel(curves[index], m_alarms->LevelOf(index, values[curves[index].position]));
    }

    void UseLevel(const CurveSet::Curve& curve, int level)
    {
        if (level >= 0 && !curve.levels[level] && m_state.alarmHistory)
            EnsureLevelColor(m_state.project, m_state.project.channels[curve.position], level);
        curve.Use(m_curves.StrokeOf(curve, level));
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
                m_curves.SetBand(curve, side,
                                 valid ? std::optional(DAFBandValue(*tolerances, side, reference)) : std::nullopt);
            };
            curve.record->status.Set(CurveStatus::Suppressed);
            if (m_file.kind != TrendFileKind::LowerBand)
                setBand(DAFSide::Upper);
            if (m_file.kind != TrendFileKind::UpperBand)
                setBand(DAFSide::Lower);
        }
    }

    double PlaceOnAxis(TimeValue time) const
    {
        const double x = TimeToAxis(m_state, time, m_origin);
        return m_state.displayType == DisplayType::AbsoluteTime ? x + m_shift : x;
    }

    /// Nobody knows how the curve went through values that were altered.
    bool Joins(TimeValue last, const ScanStretch::Scan& scan) const
    {
        const double gap = scan.time - last;
        const bool afterBreak = scan.flags.HasAny({BlockFlag::SectionStart, BlockFlag::PauseEnd});
        return !scan.afterAltered && gap >= 0 && gap < m_longestJoin && !(afterBreak && gap > m_longestGap);
    }

    /// False at the end of the range.
    bool DrawScan()
    {
        const TimeValue time = m_reader.Time();
        // A clock that was set back leaves later times before the last block.
        const bool beyond = time > m_range.last && m_reader.BlockNumber() + 1 >= m_endBlock;
        if (beyond && time > m_file.end)
            return false;
        double x = PlaceOnAxis(time);
        if (m_state.IsXY()) {
            const ComputedValue& value = m_reader.Value(m_curves.Positions().back());
            if (!IsStatusValid(value.status))
                return !beyond;
            x = value.value;
        }
        SetValues();
        if (IsBand(m_file.kind))
            SetBands();
        const ScanStretch::Scan scan{
            .time = time, .flags = m_reader.BlockFlags(), .afterAltered = std::exchange(m_afterAltered, false)};
        m_curves.DrawScan(x, time, Joins(m_lastTime, scan));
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
    bool m_hasAltered = false;
    bool m_afterAltered = false; ///< since the last scan

    // For what several threads read.
    bool m_readsInParallel = false; ///< and has not begun
    StretchPlan m_plan;
    StretchChain m_chain{m_reader, {}};
    std::int64_t m_blocksPerFlush = 1;
    std::int64_t m_stretchesPerFlush = 1;
    std::vector<std::unique_ptr<StretchReader>> m_stretchReaders; ///< by thread
    std::vector<ScanStretch> m_results;                           ///< by slot
    std::optional<OrderedWork> m_stretches;                       ///< until all are drawn
    std::int64_t m_taken = 0;
};

class RecordedSource : public CurveSource {
public:
    explicit RecordedSource(GraphState& state) : m_state(state), m_curves(state), m_files(ListDataFiles(state)) {}

    Result Draw(QPainter& painter, Clock::time_point deadline) override
    {
        if (m_curves.Curves().empty())
            return Result::Done;
        const CurveSet::Step step(m_curves, painter);
        for (; m_next < std::ssize(m_files); ++m_next) {
            if (!m_pass) {
                const Clock::time_point start = Clock::now();
                m_pass.emplace(m_state, m_curves, m_files[m_next], m_next == 0 && !m_state.compareMode);
                // With thousands of channels that was enough for one call.
                if (Clock::now() >= deadline && Clock::now() - start > LongBeginning)
                    return Result::More;
            }
            if (!m_pass->Draw(deadline))
                return Result::More;
            EndPass();
        }
        EndPass();
        if (m_hasAltered)
            DrawAlteredMark(m_state, painter);
        return Result::Done;
    }

    void SkipToEnd() override { m_next = static_cast<int>(m_files.size()); }

    int Progress() const override
    {
        return m_files.empty() ? 100 : TruncateToInt(100 * (m_next + (m_pass ? m_pass->Done() : 0)) / m_files.size());
    }

private:
    void EndPass()
    {
        m_curves.FinishFile();
        m_hasAltered |= m_pass && m_pass->HasAltered();
        m_pass.reset();
    }

    GraphState& m_state;
    CurveSet m_curves;
    const std::vector<TrendFile> m_files;
    int m_next = 0;
    std::optional<FilePass> m_pass;
    bool m_hasAltered = false;
};

} // namespace

std::int64_t ThinningStep(const GraphState& state, std::int64_t blockCount)
{
    const ProjectSettings& settings = state.project.settings;
    // Reduced data is not evenly spaced, and a changed-value block builds on those before it.
    const bool complete =
        settings.reduction.type == ReductionType::Off && settings.format.saveMode == SaveMode::FixedBlocks;
    if (!MayLeaveOutScans(state) || !complete || state.IsProfile())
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
