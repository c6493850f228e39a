#pragma once

#include "engine/project/daf/daf_limits.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/chart/trend_curve_painter.h"

#include <QPen>

/// The curves that a trend draws in one configuration of its charts, with their pens. It builds the state's
/// `curveRecords`. What the online and the recorded source have in common.
class CurveSet {
public:
    /// A pen that is made once and stays where it is.
    struct Stroke {
        QPen pen;
        Color color = 0;
        int layer = 0;
    };

    struct Curve {
        int position = 0; ///< of its channel
        TrendCurveState* record = nullptr;
        Stroke normal;
        std::array<Stroke, AlarmLevelCount> levels;

        void Use(const Stroke& stroke) const
        {
            record->pen = &stroke.pen;
            record->color = stroke.color;
            record->layer = stroke.layer;
        }
        void SetValue(double value, std::uint8_t status) const
        {
            record->value = value;
            record->status = IsStatusValid(status) ? CurveStatus::Valid : CurveStatus::NoValue;
        }
        /// After `SetValue`.
        void SetBand(DAFSide side, std::optional<double> value) const;
    };

    explicit CurveSet(GraphState& state);

    std::span<Curve> Curves() { return m_curves; }
    /// Of the curves' channels, and last that of the x channel of an XY display.
    const std::vector<int>& Positions() const { return m_positions; }
    /// `like` may have the same pen, which is then shared.
    Stroke MakeStroke(Color color, int lineWidth, int lineType = 0, const Stroke* like = nullptr) const;

    /// For one stretch of scans.
    TrendCurvePainter MakePainter(QPainter& painter) { return {painter, m_charts, m_paint, m_records}; }
    /// Draws the values that the records hold, and the channel events up to that time.
    void DrawScan(TrendCurvePainter& painter, double x, TimeValue time, bool join);
    /// So many scans have passed whose pixels the painter was given. The records hold the last of them.
    void PassScans(TrendCurvePainter& painter, double x, int count);
    /// The same along the channel axis.
    void DrawProfile(QPainter& painter, TimeValue time, std::optional<float> reference);

    /// The next scan is the first of another file.
    void Restart();
    /// After the picture was moved to the left: carries the curves along, and completes symbols that the edge had cut.
    void Scroll(QPainter& painter, int pixels);

private:
    void AddCurve(const Channel& channel);
    void SetReferenceLines(const Curve& curve, TimeValue time) const;

    GraphState& m_state;
    std::vector<Curve> m_curves;
    std::vector<int> m_positions;
    std::vector<TrendCurveState*> m_records;
    std::vector<XCross*> m_charts;
    TrendPaintState m_paint;
    Flags<CurveFlag> m_flags;
    int m_markerDistance;
    double m_halfInterval;
    bool m_begun = false;
};
