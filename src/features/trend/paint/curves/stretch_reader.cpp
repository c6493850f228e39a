#include "features/trend/paint/curves/stretch_reader.h"

#include "engine/project/recording/format/block_search.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>

namespace {

/// Fewer scans of a column are kept as they are.
constexpr std::size_t FewestThinned = 4;

std::vector<int> PositionsToDecode(const StretchPlan& plan)
{
    std::vector<int> positions = plan.positions;
    if (plan.xPosition)
        positions.push_back(*plan.xPosition);
    positions.insert(positions.end(), plan.referenced.begin(), plan.referenced.end());
    return positions;
}

} // namespace

bool StretchPlan::HasNoteBetween(TimeValue last, TimeValue time) const
{
    const auto note = std::ranges::lower_bound(notes, last + halfInterval);
    return note != notes.end() && *note <= time + halfInterval;
}

StretchReader::StretchReader(CProject& project, const StretchPlan& plan)
    : m_project(project), m_plan(plan), m_decoder(project, PositionsToDecode(plan), true, DecodedPart::Unordered),
      m_xy(plan), m_levels(plan.positions.size()), m_lowest(plan.positions.size()), m_highest(plan.positions.size()),
      m_mixed(plan.positions.size())
{
    if (plan.alarms)
        m_alarms = *plan.alarms;
}

void StretchReader::Read(BlockSpan blocks, ScanStretch& stretch, const InTurn& inTurn)
{
    stretch.Clear();
    TakeFromChain(blocks, inTurn);
    m_hasAltered = m_afterAltered = false;
    if (m_plan.xPosition)
        ReadXY(blocks, stretch);
    else
        ReadColumns(blocks, stretch);
    stretch.hasAltered = m_hasAltered;
    stretch.endsAltered = m_afterAltered;
    if (m_alarms && m_alarms->ComparesScans())
        stretch.alarms = m_alarms;
}

void StretchReader::TakeFromChain(BlockSpan blocks, const InTurn& inTurn)
{
    m_firstBlock = blocks.first;
    m_valid.clear();
    // The fewer things are left for its turn, the less the others wait.
    if (m_plan.NeedsOrder()) {
        for (std::int64_t number = blocks.first; number < blocks.end; ++number)
            m_valid.push_back(!FetchBlock(number).empty());
    }
    if (m_plan.hasChangedValues)
        CarryValues(blocks, inTurn);
    else if (m_plan.NeedsOrder())
        inTurn([&] { ComputeOrdered(blocks); });
    if (m_alarms && m_alarms->ComparesScans())
        RecallScanBefore(blocks);
}

/// Looks beforehand at what these blocks leave to the next, so that nobody waits until they are drawn.
void StretchReader::CarryValues(BlockSpan blocks, const InTurn& inTurn)
{
    // Each file has values of its own.
    const RecordedFile& file = OpenFileOf(blocks.end - 1);
    const bool goesOn = file.firstBlock < blocks.first;
    m_decoder.RecallValues(m_blocks, blocks.end - file.Origin(), goesOn ? blocks.first - file.Origin() : 0);
    std::vector<ComputedValue> before;
    inTurn([&] {
        std::vector<ComputedValue>& carried = m_plan.chain->carried;
        if (goesOn)
            m_decoder.TakeMissing(carried);
        before.assign(m_decoder.Stored().begin(), m_decoder.Stored().end());
        carried.swap(before);
        if (m_plan.NeedsOrder())
            ComputeOrdered(blocks);
    });
    m_decoder.Carry(before);
}

void StretchReader::ComputeOrdered(BlockSpan blocks)
{
    RecordedDataReader& reader = m_plan.chain->reader;
    const std::span<const int> channels = m_decoder.OrderedChannels();
    const std::size_t rows = static_cast<std::size_t>(blocks.end - blocks.first) + 1;
    m_ordered.resize(rows * channels.size());
    m_sectionStarts.resize(rows);
    // It may stand further on, behind a file that could not be opened.
    const auto take = [&] {
        const std::int64_t row = std::max<std::int64_t>(reader.BlockNumber() + 1 - blocks.first, 0);
        for (std::size_t index = 0; index < channels.size() && row < std::ssize(m_sectionStarts); ++index)
            m_ordered[row * channels.size() + index] = reader.Value(channels[index]);
    };
    take();
    while (reader.BlockNumber() + 1 < blocks.end && reader.NextBlock()) {
        const std::size_t index = reader.BlockNumber() - blocks.first;
        if (!reader.DecodeBlock(index < m_valid.size() && m_valid[index]))
            continue;
        reader.Evaluate();
        take();
        if (m_alarms && m_alarms->FollowsCurves() && reader.BlockNumber() < blocks.end)
            m_sectionStarts[reader.BlockNumber() + 1 - blocks.first] = reader.SectionStart();
    }
}

/// Some limits compare a value with that one.
void StretchReader::RecallScanBefore(BlockSpan blocks)
{
    m_alarms = *m_plan.alarms;
    if (blocks.first == m_plan.firstBlock)
        return;
    if (m_plan.hasChangedValues) {
        CompleteValues(blocks.first - 1, 0);
        BeginAlarms(blocks.first - 1, 0);
        return;
    }
    ScanStretch::Scan scan;
    std::int64_t number = blocks.first - 1;
    while (number >= m_plan.firstBlock && !ReadScan(number, scan))
        --number;
}

void StretchReader::ReadColumns(BlockSpan blocks, ScanStretch& stretch)
{
    TimeValue lastTime = 0;
    for (std::int64_t number = blocks.first; number < blocks.end; ++number) {
        ScanStretch::Scan scan;
        if (!ReadScan(number, scan))
            continue;
        const int x = m_plan.painter->ColumnOf(scan.x);
        const bool goesOn = !stretch.scans.empty() && x == m_column.x && !m_plan.HasNoteBetween(lastTime, scan.time) &&
                            (!m_plan.connects || m_plan.joins(lastTime, scan));
        if (!goesOn) {
            EndColumn(stretch);
            m_column = {.first = stretch.scans.size(), .x = x};
        }
        lastTime = scan.time;
        stretch.scans.push_back(scan);
        AddRow(stretch);
    }
    EndColumn(stretch);
}

void StretchReader::ReadXY(BlockSpan blocks, ScanStretch& stretch)
{
    m_xy.Begin(blocks.end - blocks.first);
    for (std::int64_t number = blocks.first; number < blocks.end; ++number) {
        ScanStretch::Scan scan;
        if (!ReadScan(number, scan))
            continue;
        const ComputedValue* const values = m_decoder.Values().data();
        for (std::size_t curve = 0; curve < m_levels.size(); ++curve)
            m_levels[curve] = LevelOf(curve, values[m_plan.positions[curve]]);
        m_xy.Add(scan, m_decoder.Values(), m_levels, stretch);
    }
    m_xy.TakeInto(stretch);
}

const RecordedFile& StretchReader::OpenFileOf(std::int64_t number)
{
    const auto contains = [number](const RecordedFile& file) {
        return number >= file.firstBlock && number < file.firstBlock + file.blockCount;
    };
    if (!m_blocks.IsOpen() || !contains(m_plan.files[m_file])) {
        m_file = std::ranges::find_if(m_plan.files, contains) - m_plan.files.begin();
        const QString& path = m_plan.files[m_file].path;
        m_blocks.Open(GetBlockFormat(m_project, path), path);
    }
    return m_plan.files[m_file];
}

/// Empty when the block is not valid.
BlockBytes StretchReader::FetchBlock(std::int64_t number)
{
    const RecordedFile& file = OpenFileOf(number);
    const BlockBytes block = m_blocks.Block(number - file.Origin());
    const std::int64_t index = number - m_firstBlock;
    if (index >= 0 && index < std::ssize(m_valid))
        return m_valid[index] ? block : BlockBytes();
    const BlockFormat& format = m_blocks.Format();
    const bool isValid = !block.empty() && (!IsCrcChecked(format) || HasValidCrc(block)) &&
                         IsPlausibleBlockTime(format, DecodeBlockTime(format.indexType, block).time);
    return isValid ? block : BlockBytes();
}

bool StretchReader::ReadScan(std::int64_t number, ScanStretch::Scan& scan)
{
    const RecordedFile& file = OpenFileOf(number);
    if (m_blocks.Format().changedValues && number == file.firstBlock)
        m_decoder.RecallValues(m_blocks, file.blocksBefore);
    const BlockBytes block = FetchBlock(number);
    if (block.empty()) {
        m_hasAltered |= m_blocks.IsOpen();
        m_afterAltered |= m_blocks.IsOpen();
        return false;
    }
    const BlockTime stamp = DecodeBlockTime(m_blocks.Format().indexType, block);
    m_decoder.Decode(m_blocks.Format(), block);
    CompleteValues(number, stamp.time);
    scan = {.time = stamp.time, .flags = stamp.flags};
    if (!m_plan.xPosition) {
        scan.x = m_plan.toAxis(stamp.time);
    } else {
        const ComputedValue& x = m_decoder.Values()[*m_plan.xPosition];
        scan.x = x.value;
        if (!IsStatusValid(x.status))
            return false;
    }
    BeginAlarms(number, stamp.time);
    scan.afterAltered = std::exchange(m_afterAltered, false);
    return true;
}

std::size_t StretchReader::RowOf(std::int64_t number) const
{
    return static_cast<std::size_t>(std::max<std::int64_t>(number + 1 - m_firstBlock, 0));
}

void StretchReader::CompleteValues(std::int64_t number, TimeValue time)
{
    const std::span<const int> ordered = m_decoder.OrderedChannels();
    m_decoder.Evaluate(time, 0, 0, 0);
    for (std::size_t index = 0; index < ordered.size(); ++index)
        m_decoder.TakeOver(ordered[index], m_ordered[RowOf(number) * ordered.size() + index]);
}

void StretchReader::BeginAlarms(std::int64_t number, TimeValue time)
{
    if (!m_alarms)
        return;
    const TimeValue sectionStart = m_alarms->FollowsCurves() ? m_sectionStarts[RowOf(number)] : 0;
    m_alarms->BeginScan(time, sectionStart, m_decoder.Values(), m_decoder.Stored());
}

std::int8_t StretchReader::LevelOf(std::size_t curve, const ComputedValue& value)
{
    // Not-a-number is never high enough.
    if (!IsStatusValid(value.status) || !(value.value >= m_plan.lowest[curve])) [[unlikely]]
        return ScanStretch::NoValue;
    if (!m_alarms || !m_alarms->CanAlarm(static_cast<int>(curve)))
        return ScanStretch::NoAlarm;
    return static_cast<std::int8_t>(m_alarms->LevelOf(static_cast<int>(curve), value));
}

void StretchReader::AddRow(ScanStretch& stretch)
{
    const std::size_t count = m_plan.positions.size();
    const std::size_t row = stretch.values.size();
    const bool first = stretch.scans.size() - 1 == m_column.first;
    stretch.values.resize(row + count);
    stretch.levels.resize(row + count);
    double* const values = stretch.values.data() + row;
    std::int8_t* const levels = stretch.levels.data() + row;
    const std::int8_t* const firstLevels = stretch.levels.data() + m_column.first * count;
    const ComputedValue* const read = m_decoder.Values().data();
    for (std::size_t curve = 0; curve < count; ++curve) {
        const ComputedValue& value = read[m_plan.positions[curve]];
        values[curve] = value.value;
        levels[curve] = LevelOf(curve, value);
        m_lowest[curve] = first ? value.value : std::min(m_lowest[curve], value.value);
        m_highest[curve] = first ? value.value : std::max(m_highest[curve], value.value);
        m_mixed[curve] = !first && (m_mixed[curve] || levels[curve] != firstLevels[curve]);
    }
}

/// A curve that has no value in the column's first scan may get its symbol at a later one.
bool StretchReader::HidesSymbol(const ScanStretch& stretch) const
{
    const std::int8_t* const firstLevels = stretch.levels.data() + m_column.first * m_mixed.size();
    for (std::size_t curve = 0; curve < m_mixed.size(); ++curve) {
        if (m_mixed[curve] && firstLevels[curve] == ScanStretch::NoValue && m_plan.symbols[curve])
            return true;
    }
    return false;
}

void StretchReader::EndColumn(ScanStretch& stretch)
{
    const std::size_t scans = stretch.scans.size() - m_column.first;
    if (scans < FewestThinned || stretch.scans.empty() || !m_plan.thins || HidesSymbol(stretch) ||
        m_plan.HasNoteBetween(stretch.scans[m_column.first].time, stretch.scans.back().time))
        return;
    const std::size_t curves = m_plan.positions.size();
    const std::size_t layers = stretch.layers.size();
    for (std::size_t curve = 0; curve < curves; ++curve) {
        for (std::size_t scale = 0; scale < m_plan.scales[curve].size(); ++scale)
            CoverCurve(stretch, curve, scale);
    }
    const std::size_t second = (m_column.first + 1) * curves;
    std::copy_n(stretch.values.end() - curves, curves, stretch.values.begin() + second);
    std::copy_n(stretch.levels.end() - curves, curves, stretch.levels.begin() + second);
    stretch.values.resize(second + curves);
    stretch.levels.resize(second + curves);
    ScanStretch::Scan last = stretch.scans.back();
    last.leftOut = static_cast<int>(scans) - 2;
    last.layerCount = static_cast<int>(stretch.layers.size() - layers);
    stretch.scans.resize(m_column.first + 1);
    stretch.scans.push_back(last);
}

/// What the painter would have covered after the column's first scan.
void StretchReader::CoverCurve(ScanStretch& stretch, std::size_t curve, std::size_t scaleIndex)
{
    const CurveScale& scale = m_plan.scales[curve][scaleIndex];
    const std::size_t curves = m_plan.positions.size();
    const std::size_t end = stretch.levels.size();
    const std::size_t first = m_column.first * curves + curve;
    const std::int8_t level = stretch.levels[first];
    if (scale.isOutOfView || (level == ScanStretch::NoValue && !m_mixed[curve]))
        return;
    m_coverCount = 0;
    if (!m_plan.connects) {
        for (std::size_t sample = first + curves; sample < end; sample += curves) {
            if (stretch.levels[sample] != ScanStretch::NoValue)
                CoverDot(stretch.levels[sample], scale.YOf(stretch.values[sample]));
        }
    } else if (!m_mixed[curve]) {
        CoverLine(level, scale.YOf(m_highest[curve]), scale.YOf(m_lowest[curve]));
    } else {
        CoverMixed(stretch, curve, scale);
    }
    TakeCovers(stretch, curve, scaleIndex);
}

/// Values of one level make one line, and those after a gap begin with a dot.
void StretchReader::CoverMixed(const ScanStretch& stretch, std::size_t curve, const CurveScale& scale)
{
    const std::size_t curves = m_plan.positions.size();
    std::int8_t level = ScanStretch::NoValue;
    int last = 0;
    int top = 0;
    int bottom = 0;
    for (std::size_t sample = m_column.first * curves + curve; sample < stretch.levels.size(); sample += curves) {
        const std::int8_t next = stretch.levels[sample];
        if (next != level && level != ScanStretch::NoValue)
            CoverLine(level, top, bottom);
        if (next != ScanStretch::NoValue) {
            const int y = scale.YOf(stretch.values[sample]);
            if (next == level) {
                top = std::min(top, y);
                bottom = std::max(bottom, y);
            } else {
                if (level != ScanStretch::NoValue)
                    CoverLine(next, last, y);
                else if (sample >= (m_column.first + 1) * curves)
                    CoverDot(next, y);
                top = bottom = y;
            }
            last = y;
        }
        level = next;
    }
    if (level != ScanStretch::NoValue)
        CoverLine(level, top, bottom);
}

StretchReader::Cover& StretchReader::CoverOf(std::int8_t level)
{
    for (std::size_t index = 0; index < m_coverCount; ++index) {
        if (m_covers[index].level == level)
            return m_covers[index];
    }
    Cover& cover = m_covers[m_coverCount++];
    cover.level = level;
    cover.runs.clear();
    cover.dots.clear();
    cover.number = ++m_coverNumber;
    return cover;
}

void StretchReader::CoverLine(std::int8_t level, int from, int to)
{
    if (from == to)
        return;
    const auto [top, bottom] = std::minmax(from, to);
    std::vector<Run>& runs = CoverOf(level).runs;
    // Only with the last one, like the painter: a broken pen would show it.
    if (!runs.empty() && top <= runs.back().bottom && bottom >= runs.back().top) {
        runs.back().top = std::min(runs.back().top, top);
        runs.back().bottom = std::max(runs.back().bottom, bottom);
    } else {
        runs.push_back({top, bottom});
    }
}

void StretchReader::CoverDot(std::int8_t level, int y)
{
    Cover& cover = CoverOf(level);
    const std::size_t pixel = static_cast<std::size_t>(y + OffPlotPixels);
    if (pixel >= cover.seen.size())
        cover.seen.resize(pixel + OffPlotPixels);
    if (std::exchange(cover.seen[pixel], cover.number) != cover.number)
        cover.dots.push_back(y);
}

void StretchReader::TakeCovers(ScanStretch& stretch, std::size_t curve, std::size_t scale)
{
    const auto addLayer = [&](const Cover& cover, bool dots) {
        if (cover.runs.empty())
            return;
        stretch.layers.push_back({.curve = static_cast<std::int16_t>(curve),
                                  .scale = static_cast<std::int8_t>(scale),
                                  .level = cover.level,
                                  .dots = dots,
                                  .lineCount = static_cast<int>(cover.runs.size())});
        for (const Run& run : cover.runs)
            stretch.lines.emplace_back(m_column.x, run.top, m_column.x, run.bottom);
    };
    for (Cover& cover : std::span(m_covers).first(m_coverCount)) {
        addLayer(cover, false);
        cover.runs.clear();
        std::ranges::sort(cover.dots);
        for (const int y : cover.dots) {
            if (cover.runs.empty() || cover.runs.back().bottom + 1 != y)
                cover.runs.push_back({y, y});
            else
                cover.runs.back().bottom = y;
        }
        addLayer(cover, true);
    }
}
