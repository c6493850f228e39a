#include "features/trend/paint/curves/xy_cover.h"

#include <algorithm>
#include <limits>

void XYCover::Begin(std::int64_t scans)
{
    m_count = 0;
    m_capacity = std::max(m_capacity, static_cast<std::size_t>(scans));
    m_columns.resize(m_capacity);
    m_joins.resize(m_capacity);
    m_rows.resize(m_capacity);
    m_values.resize(m_capacity * m_plan.positions.size());
    m_levels.resize(m_capacity * m_plan.positions.size());
    m_lowest.clear();
    for (const std::vector<CurveScale>& scales : m_plan.scales) {
        const bool logarithmic = std::ranges::any_of(scales, &CurveScale::logarithmic);
        m_lowest.push_back(logarithmic ? std::numeric_limits<double>::denorm_min() : -HUGE_VAL);
    }
}

void XYCover::Add(const ScanStretch::Scan& scan, std::span<const ComputedValue> values, ScanStretch& stretch)
{
    if (m_count > 0 && (!m_plan.thins || m_plan.HasNoteBetween(m_last.time, scan.time)))
        TakeInto(stretch);
    m_columns[m_count] = m_plan.painter->ColumnOf(scan.x);
    m_joins[m_count] = m_count > 0 && m_plan.connects && m_plan.joins(m_last.time, scan.time, scan.flags);
    std::size_t sample = m_count;
    for (std::size_t curve = 0; curve < m_plan.positions.size(); ++curve, sample += m_capacity) {
        const ComputedValue& value = values[m_plan.positions[curve]];
        m_values[sample] = value.value;
        // Not-a-number is never high enough.
        m_levels[sample] = value.value >= m_lowest[curve] ? m_plan.LevelOf(curve, value) : ScanStretch::NoValue;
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
        for (std::size_t curve = 0; m_count > 2 && curve < m_plan.positions.size(); ++curve) {
            for (std::size_t scale = 0; scale < m_plan.scales[curve].size(); ++scale) {
                CoverCurve(curve, m_plan.scales[curve][scale]);
                TakeLayers(curve, scale, stretch);
            }
        }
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
    const auto [left, right] = std::minmax_element(m_columns.begin(), m_columns.begin() + m_count);
    const auto [top, bottom] = std::minmax_element(m_rows.begin(), m_rows.begin() + m_count);
    m_bounds = {*left, *top, *right + 1, *bottom + 1};
}

void XYCover::CoverCurve(std::size_t curve, const CurveScale& scale)
{
    FindRows(curve, scale);
    m_layerCount = 0;
    m_order.clear();
    const bool onPixels = !m_plan.images[curve].isEmpty();
    const std::int8_t* const levels = &m_levels[curve * m_capacity];
    const std::uint8_t* const joinsBefore = m_joins.data();
    const int* const columns = m_columns.data();
    const int* const rows = m_rows.data();
    Layer* layer = nullptr;
    for (std::size_t scan = 1; scan < m_count; ++scan) {
        if (levels[scan] == ScanStretch::NoValue)
            continue;
        const QPoint last(columns[scan - 1], rows[scan - 1]);
        const QPoint at(columns[scan], rows[scan]);
        const bool joins = joinsBefore[scan] && levels[scan - 1] != ScanStretch::NoValue;
        if (joins && at == last)
            continue;
        if (!layer || layer->level != levels[scan])
            layer = &LayerOf(curve, levels[scan]);
        if (!onPixels)
            (joins ? layer->lines : layer->dots).emplace_back(joins ? last : at, at);
        else if (joins)
            layer->pixels.AddLine(last, at);
        else
            layer->pixels.AddDot(at);
    }
}

XYCover::Layer& XYCover::LayerOf(std::size_t curve, std::int8_t level)
{
    auto found = std::ranges::find(m_order, level, [this](std::size_t layer) { return m_layers[layer].level; });
    if (found == m_order.end()) {
        if (m_layers.size() == m_layerCount)
            m_layers.emplace_back();
        Layer& layer = m_layers[m_layerCount];
        layer.level = level;
        layer.pixels.Begin(m_plan.images[curve], m_bounds);
        layer.lines.clear();
        layer.dots.clear();
        found = m_order.insert(m_order.end(), m_layerCount++);
    }
    std::iter_swap(found, m_order.begin());
    return m_layers[m_order.front()];
}

void XYCover::TakeLayers(std::size_t curve, std::size_t scale, ScanStretch& stretch)
{
    std::vector<std::size_t> order;
    const auto addLayer = [&](std::size_t layer, bool dots, std::size_t firstLine) {
        stretch.layers.push_back({.curve = static_cast<std::int16_t>(curve),
                                  .scale = static_cast<std::int8_t>(scale),
                                  .level = m_layers[layer].level,
                                  .dots = dots,
                                  .lineCount = static_cast<int>(stretch.lines.size() - firstLine)});
    };
    for (std::size_t index = 0; index < m_layerCount; ++index) {
        Layer& layer = m_layers[index];
        std::size_t firstLine = stretch.lines.size();
        layer.pixels.TakeLines(stretch.lines);
        stretch.lines.insert(stretch.lines.end(), layer.lines.begin(), layer.lines.end());
        addLayer(index, !m_plan.connects, firstLine);
        if (!layer.dots.empty()) {
            firstLine = stretch.lines.size();
            stretch.lines.insert(stretch.lines.end(), layer.dots.begin(), layer.dots.end());
            addLayer(index, true, firstLine);
        }
        order.push_back(index);
        std::swap(order.front(), order.back());
    }
    // Each layer that is met again changes places with the one in front, until they lie as they would have.
    while (order != m_order) {
        auto place = order.begin() + (std::ranges::find(m_order, order.front()) - m_order.begin());
        if (place == order.begin())
            place = std::ranges::mismatch(order, m_order).in1;
        addLayer(*place, false, stretch.lines.size());
        std::iter_swap(order.begin(), place);
    }
}
