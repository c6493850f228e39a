#pragma once

#include "features/trend/paint/curves/scan_stretch.h"
#include "toolkit/paint/chart/pixel_cover.h"

/// Thins the scans of an XY display: keeps the first and the last of them, and what the curves cover between them. One
/// thread at a time.
class XYCover {
public:
    explicit XYCover(const StretchPlan& plan) : m_plan(plan) {}

    /// Makes room for so many scans.
    void Begin(std::int64_t scans);
    /// With the values of all channels, and the curves' levels. The scans before it go into the stretch if this scan
    /// must be kept.
    void Add(const ScanStretch::Scan& scan, std::span<const ComputedValue> values, std::span<const std::int8_t> levels,
             ScanStretch& stretch);
    void TakeInto(ScanStretch& stretch);

private:
    void TakeScan(ScanStretch::Scan scan, std::size_t index, ScanStretch& stretch) const;
    void CoverChart(int chart, ScanStretch& stretch);
    void FindRows(std::size_t curve, CurveScale scale);
    template <typename Use>
    void WalkCurve(std::size_t curve, std::size_t begin, std::size_t end, Use use) const;
    void FindLevels(std::size_t curve);
    void CoverLevel(std::size_t curve, std::size_t scale, std::int8_t level, ScanStretch& stretch);
    void CoverPixels(std::size_t curve, std::int8_t level);

    const StretchPlan& m_plan;
    std::size_t m_capacity = 0;
    std::size_t m_count = 0;
    ScanStretch::Scan m_first;
    ScanStretch::Scan m_last;
    // By scan.
    std::vector<int> m_columns;
    std::vector<std::uint8_t> m_joins; ///< with the one before it
    // By curve and scan.
    std::vector<double> m_values;
    std::vector<std::int8_t> m_levels;

    PixelCover m_pixels;
    std::array<std::vector<Rect>, MaxTrendCharts> m_full; ///< by curve: where it was covered before
    // Of one curve in one chart.
    std::vector<int> m_rows; ///< by scan
    std::vector<QLine> m_dots;
    std::vector<std::int8_t> m_met; ///< its levels
};
