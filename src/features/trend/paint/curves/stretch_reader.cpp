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
    return positions;
}

} // namespace

bool StretchPlan::HasNoteBetween(TimeValue last, TimeValue time) const
{
    const auto note = std::ranges::lower_bound(notes, last + halfInterval);
    return note != notes.end() && *note <= time + halfInterval;
}

StretchReader::StretchReader(CProject& project, const StretchPlan& plan)
    : m_project(project), m_plan(plan), m_decoder(project, PositionsToDecode(plan), false), m_xy(plan),
      m_lowest(plan.positions.size()), m_highest(plan.positions.size()), m_mixed(plan.positions.size())
{
}

void StretchReader::Read(BlockSpan blocks, ScanStretch& stretch)
{
    stretch.Clear();
    m_hasAltered = m_afterAltered = false;
    if (m_plan.xPosition)
        ReadXY(blocks, stretch);
    else
        ReadColumns(blocks, stretch);
    stretch.hasAltered = m_hasAltered;
    stretch.endsAltered = m_afterAltered;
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
        if (ReadScan(number, scan))
            m_xy.Add(scan, m_decoder.Stored(), stretch);
    }
    m_xy.TakeInto(stretch);
}

bool StretchReader::ReadScan(std::int64_t number, ScanStretch::Scan& scan)
{
    const auto contains = [number](const RecordedFile& file) {
        return number >= file.firstBlock && number < file.firstBlock + file.blockCount;
    };
    if (!m_blocks.IsOpen() || !contains(m_plan.files[m_file])) {
        m_file = std::ranges::find_if(m_plan.files, contains) - m_plan.files.begin();
        const QString& path = m_plan.files[m_file].path;
        if (!m_blocks.Open(GetBlockFormat(m_project, path), path))
            return false;
    }
    const BlockFormat& format = m_blocks.Format();
    const BlockBytes block = m_blocks.Block(number - m_plan.files[m_file].Origin());
    const bool isValid = !block.empty() && (!IsCrcChecked(format) || HasValidCrc(block));
    const BlockTime stamp = isValid ? DecodeBlockTime(format.indexType, block) : BlockTime();
    if (!isValid || !IsPlausibleBlockTime(format, stamp.time)) {
        m_hasAltered = m_afterAltered = true;
        return false;
    }
    m_decoder.Decode(format, block);
    scan = {.time = stamp.time, .flags = stamp.flags};
    if (!m_plan.xPosition) {
        scan.x = m_plan.toAxis(stamp.time);
    } else {
        const ComputedValue& x = m_decoder.Stored()[*m_plan.xPosition];
        scan.x = x.value;
        if (!IsStatusValid(x.status))
            return false;
    }
    scan.afterAltered = std::exchange(m_afterAltered, false);
    return true;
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
    const ComputedValue* const stored = m_decoder.Stored().data();
    for (std::size_t curve = 0; curve < count; ++curve) {
        const ComputedValue& value = stored[m_plan.positions[curve]];
        values[curve] = value.value;
        levels[curve] = m_plan.LevelOf(curve, value);
        if (levels[curve] == ScanStretch::NoValue) [[unlikely]]
            m_column.isComplete = false;
        m_lowest[curve] = first ? value.value : std::min(m_lowest[curve], value.value);
        m_highest[curve] = first ? value.value : std::max(m_highest[curve], value.value);
        m_mixed[curve] = !first && (m_mixed[curve] || levels[curve] != firstLevels[curve]);
    }
}

void StretchReader::EndColumn(ScanStretch& stretch)
{
    const std::size_t scans = stretch.scans.size() - m_column.first;
    if (scans < FewestThinned || stretch.scans.empty() || !m_plan.thins || !m_column.isComplete ||
        m_plan.HasNoteBetween(stretch.scans[m_column.first].time, stretch.scans.back().time))
        return;
    const std::size_t curves = m_plan.positions.size();
    for (std::size_t curve = 0; curve < curves; ++curve) {
        if (m_lowest[curve] <= 0 && std::ranges::any_of(m_plan.scales[curve], &CurveScale::logarithmic))
            return;
    }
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
    std::size_t sample = m_column.first * curves + curve;
    std::int8_t level = stretch.levels[sample];
    m_coverCount = 0;
    if (!m_plan.connects) {
        for (sample += curves; sample < end; sample += curves)
            CoverDot(stretch.levels[sample], scale.YOf(stretch.values[sample]));
    } else if (!m_mixed[curve]) {
        CoverLine(level, scale.YOf(m_highest[curve]), scale.YOf(m_lowest[curve]));
    } else {
        int last = scale.YOf(stretch.values[sample]);
        int top = last;
        int bottom = last;
        for (sample += curves; sample < end; sample += curves) {
            const int y = scale.YOf(stretch.values[sample]);
            if (stretch.levels[sample] == level) {
                top = std::min(top, y);
                bottom = std::max(bottom, y);
            } else {
                CoverLine(level, top, bottom);
                CoverLine(stretch.levels[sample], last, y);
                level = stretch.levels[sample];
                top = bottom = y;
            }
            last = y;
        }
        CoverLine(level, top, bottom);
    }
    TakeCovers(stretch, curve, scaleIndex);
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
    for (Run& run : runs) {
        if (top <= run.bottom && bottom >= run.top) {
            run.top = std::min(run.top, top);
            run.bottom = std::max(run.bottom, bottom);
            return;
        }
    }
    runs.push_back({top, bottom});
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
    for (Cover& cover : std::span(m_covers).first(m_coverCount)) {
        std::ranges::sort(cover.dots);
        for (const int y : cover.dots) {
            if (cover.runs.empty() || cover.runs.back().bottom + 1 != y)
                cover.runs.push_back({y, y});
            else
                cover.runs.back().bottom = y;
        }
        stretch.layers.push_back({.curve = static_cast<std::int16_t>(curve),
                                  .scale = static_cast<std::int8_t>(scale),
                                  .level = cover.level,
                                  .dots = !m_plan.connects,
                                  .lineCount = static_cast<int>(cover.runs.size())});
        for (const Run& run : cover.runs)
            stretch.lines.emplace_back(m_column.x, run.top, m_column.x, run.bottom);
    }
}
