#include "features/trend/paint/curves/xy_cover.h"

#include <algorithm>
#include <limits>

namespace {

/// From the lowest to behind the highest.
std::pair<int, int> ExtentOf(std::span<const int> pixels)
{
    int lowest = std::numeric_limits<int>::max();
    int highest = std::numeric_limits<int>::min();
    for (const int pixel : pixels) {
        lowest = std::min(lowest, pixel);
        highest = std::max(highest, pixel);
    }
    return {lowest, highest + 1};
}

} // namespace

void XYCover::Begin(std::int64_t scans)
{
    m_count = 0;
    m_capacity = std::max(m_capacity, static_cast<std::size_t>(scans));
    m_columns.resize(m_capacity);
    m_joins.resize(m_capacity);
    m_rows.resize(m_capacity);
    m_values.resize(m_capacity * m_plan.positions.size());
    m_levels.resize(m_capacity * m_plan.positions.size());
}

void XYCover::Add(const ScanStretch::Scan& scan, std::span<const ComputedValue> values,
                  std::span<const std::int8_t> levels, ScanStretch& stretch)
{
    if (m_count > 0 && (!m_plan.thins || m_plan.HasNoteBetween(m_last.time, scan.time)))
        TakeInto(stretch);
    m_columns[m_count] = m_plan.painter->ColumnOf(scan.x);
    m_joins[m_count] = m_count > 0 && m_plan.connects && m_plan.joins(m_last.time, scan);
    std::size_t sample = m_count;
    for (std::size_t curve = 0; curve < m_plan.positions.size(); ++curve, sample += m_capacity) {
        m_values[sample] = values[m_plan.positions[curve]].value;
        m_levels[sample] = levels[curve];
    }
    m_last = scan;
    if (m_count++ == 0)
        m_first = scan;
}

void XYCover::TakeInto(ScanStretch& stretch)
{
    if (m_count > 0)
        TakeScan(m_first, 0, stretch);
    if (m_count > 1) {
        const std::size_t layers = stretch.layers.size();
        for (int chart = 0; m_count > 2 && chart < MaxTrendCharts; ++chart)
            CoverChart(chart, stretch);
        m_last.leftOut = static_cast<int>(m_count) - 2;
        m_last.layerCount = static_cast<int>(stretch.layers.size() - layers);
        TakeScan(m_last, m_count - 1, stretch);
    }
    m_count = 0;
}

void XYCover::TakeScan(ScanStretch::Scan scan, std::size_t index, ScanStretch& stretch) const
{
    stretch.scans.push_back(scan);
    for (std::size_t sample = index; sample < m_plan.positions.size() * m_capacity; sample += m_capacity) {
        stretch.values.push_back(m_values[sample]);
        stretch.levels.push_back(m_levels[sample]);
    }
}

/// The painter draws the last curve above the others.
void XYCover::CoverChart(int chart, ScanStretch& stretch)
{
    bool begun = false;
    const auto [left, right] = ExtentOf(std::span(m_columns).first(m_count));
    std::vector<Rect>& full = m_full[chart];
    full.resize(m_plan.positions.size());
    for (std::size_t curve = m_plan.positions.size(); curve-- > 0;) {
        const std::vector<CurveScale>& scales = m_plan.scales[curve];
        const std::size_t scale = std::ranges::find(scales, chart, &CurveScale::chart) - scales.begin();
        if (scale == scales.size())
            continue;
        FindRows(curve, scales[scale]);
        FindLevels(curve);
        const bool isPlain = m_met.size() == 1 && m_met[0] == ScanStretch::NoAlarm;
        const QSize image = m_plan.images[curve];
        if (!image.isEmpty()) {
            if (!std::exchange(begun, true))
                m_pixels.Begin(image);
            const auto [top, bottom] = ExtentOf(std::span(m_rows).first(m_count));
            m_pixels.BeginCurve({left, top, right, bottom}, isPlain ? full[curve] : Rect());
        }
        for (const std::int8_t level : m_met)
            CoverLevel(curve, scale, level, stretch);
        if (isPlain && !image.isEmpty())
            full[curve] = m_pixels.FullOfCurve();
    }
}

void XYCover::FindRows(std::size_t curve, CurveScale scale)
{
    const double* const values = &m_values[curve * m_capacity];
    int* const rows = m_rows.data();
    if (scale.logarithmic) {
        for (std::size_t scan = 0; scan < m_count; ++scan)
            rows[scan] = scale.YOf(values[scan]);
    } else {
        for (std::size_t scan = 0; scan < m_count; ++scan)
            rows[scan] = scale.YOnAxis(values[scan]);
    }
}

/// Calls `use` with the level and both ends of all that these scans draw. A dot has no length.
template <typename Use>
void XYCover::WalkCurve(std::size_t curve, std::size_t begin, std::size_t end, Use use) const
{
    const std::int8_t* const levels = &m_levels[curve * m_capacity];
    const std::uint8_t* const joins = m_joins.data();
    const int* const columns = m_columns.data();
    const int* const rows = m_rows.data();
    for (std::size_t scan = begin; scan < end; ++scan) {
        if (levels[scan] == ScanStretch::NoValue)
            continue;
        const QPoint last(columns[scan - 1], rows[scan - 1]);
        const QPoint at(columns[scan], rows[scan]);
        if (!joins[scan] || levels[scan - 1] == ScanStretch::NoValue)
            use(levels[scan], at, at);
        else if (last != at)
            use(levels[scan], last, at);
    }
}

void XYCover::FindLevels(std::size_t curve)
{
    m_met.clear();
    if (!m_plan.alarms || !m_plan.alarms->CanAlarm(static_cast<int>(curve))) {
        m_met = {ScanStretch::NoAlarm};
        return;
    }
    WalkCurve(curve, 1, m_count, [this](std::int8_t level, QPoint, QPoint) {
        if (std::ranges::find(m_met, level) == m_met.end())
            m_met.push_back(level);
    });
}

void XYCover::CoverLevel(std::size_t curve, std::size_t scale, std::int8_t wanted, ScanStretch& stretch)
{
    const auto addLayer = [&](bool dots, std::size_t firstLine) {
        stretch.layers.push_back({.curve = static_cast<std::int16_t>(curve),
                                  .scale = static_cast<std::int8_t>(scale),
                                  .level = wanted,
                                  .dots = dots,
                                  .lineCount = static_cast<int>(stretch.lines.size() - firstLine)});
    };
    std::size_t firstLine = stretch.lines.size();
    if (!m_plan.images[curve].isEmpty()) {
        CoverPixels(curve, wanted);
        m_pixels.TakeLines(stretch.lines);
        return addLayer(!m_plan.connects, firstLine);
    }
    m_dots.clear();
    WalkCurve(curve, 1, m_count, [&](std::int8_t level, QPoint from, QPoint to) {
        if (level == wanted)
            (from == to ? m_dots : stretch.lines).emplace_back(from, to);
    });
    addLayer(false, firstLine);
    firstLine = stretch.lines.size();
    stretch.lines.insert(stretch.lines.end(), m_dots.begin(), m_dots.end());
    addLayer(true, firstLine);
}

/// Most lines lie where others did before.
void XYCover::CoverPixels(std::size_t curve, std::int8_t wanted)
{
    constexpr std::size_t ScansAtOnce = 256;
    std::array<std::uint8_t, ScansAtOnce + 1> outside;
    for (std::size_t begin = 1; begin < m_count; begin += ScansAtOnce) {
        const std::size_t count = std::min(ScansAtOnce, m_count - begin);
        const int* const columns = &m_columns[begin - 1];
        const int* const rows = &m_rows[begin - 1];
        const Rect full = m_pixels.Full();
        for (std::size_t scan = 0; scan <= count; ++scan)
            outside[scan] = (columns[scan] < full.left) | (columns[scan] >= full.right) | (rows[scan] < full.top) |
                            (rows[scan] >= full.bottom);
        int spared = 0;
        for (std::size_t scan = 0; scan < count; ++scan) {
            if (!(outside[scan] | outside[scan + 1])) {
                ++spared;
                continue;
            }
            WalkCurve(curve, begin + scan, begin + scan + 1, [&](std::int8_t level, QPoint from, QPoint to) {
                if (level != wanted)
                    return;
                if (from == to)
                    m_pixels.AddDot(to);
                else
                    m_pixels.AddLine(from, to);
            });
        }
        m_pixels.Spare(spared);
    }
}
