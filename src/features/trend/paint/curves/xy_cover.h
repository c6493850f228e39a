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
    /// With the values of all channels. Those before it go into the stretch if this scan must be kept.
    void Add(const ScanStretch::Scan& scan, std::span<const ComputedValue> values, ScanStretch& stretch);
    void TakeInto(ScanStretch& stretch);

private:
    /// What a curve covers in one style.
    struct Layer {
        std::int8_t level = ScanStretch::NoAlarm;
        PixelCover pixels;
        std::vector<QLine> lines; ///< with a pen that `pixels` does not suit
        std::vector<QLine> dots;
    };

    void TakeScan(ScanStretch::Scan scan, std::size_t index, ScanStretch& stretch) const;
    void CoverCurve(std::size_t curve, const CurveScale& scale);
    void FindRows(std::size_t curve, CurveScale scale);
    Layer& LayerOf(std::size_t curve, std::int8_t level);
    void TakeLayers(std::size_t curve, std::size_t scale, ScanStretch& stretch);

    const StretchPlan& m_plan;
    std::vector<double> m_lowest; ///< by curve: what its axis can show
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

    // Of one curve in one chart.
    std::vector<int> m_rows; ///< by scan
    Rect m_bounds;
    std::vector<Layer> m_layers; ///< as they were met first
    std::size_t m_layerCount = 0;
    std::vector<std::size_t> m_order; ///< of the layers, as TraceBatch would have its styles
};
