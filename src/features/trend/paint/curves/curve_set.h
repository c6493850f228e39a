#pragma once

#include "engine/project/daf/daf_limits.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/chart/trend_curve_painter.h"

#include <QPen>

#include <deque>
#include <map>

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
        mutable std::array<const Stroke*, AlarmLevelCount> levels{}; ///< those met so far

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
    };

    /// What is drawn without a break, on one device.
    class Step {
    public:
        Step(CurveSet& curves, QPainter& painter);
        ~Step();
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;

    private:
        CurveSet& m_curves;
    };

    explicit CurveSet(GraphState& state);

    std::span<Curve> Curves() { return m_curves; }
    /// Of the curves' channels, and last that of the x channel of an XY display.
    const std::vector<int>& Positions() const { return m_positions; }
    Stroke MakeStroke(Color color, int lineWidth, int lineType = 0) const;
    /// In that alarm level; the normal one for -1.
    const Stroke& StrokeOf(const Curve& curve, int level)
    {
        if (level < 0)
            return curve.normal;
        return curve.levels[level] ? *curve.levels[level] : AddLevelStroke(curve, level);
    }
    /// After `Curve::SetValue`.
    void SetBand(const Curve& curve, DAFSide side, std::optional<double> value);

    /// The painter of these curves, during a step. It goes on from one to the next.
    TrendCurvePainter& Painter();
    /// All that the picture has so far. Call it before scrolling.
    void Finish() { m_painter.reset(); }
    /// The same, and all that follows lies above it.
    void FinishFile();
    /// Draws the values that the records hold, and the channel events up to that time.
    void DrawScan(double x, TimeValue time, bool join);
    /// So many scans have passed whose pixels the painter was given. The records hold the last of them.
    void PassScans(double x, int count);
    /// The same along the channel axis.
    void DrawProfile(TimeValue time, std::optional<float> reference);

    /// The next scan is the first of another file.
    void Restart();
    /// After the picture was moved to the left: carries the curves along, and completes symbols that the edge had cut.
    void Scroll(QPainter& painter, int pixels);

private:
    void TakePixels();
    void AddCurve(const Channel& channel);
    const Stroke& AddLevelStroke(const Curve& curve, int level);
    void SetReferenceLines(const Curve& curve, TimeValue time);

    GraphState& m_state;
    std::vector<Curve> m_curves;
    /// By colour, width and type, for curves of the same look to share what their pens need.
    std::map<std::tuple<Color, int, int>, std::optional<Stroke>> m_strokes;
    std::deque<Stroke> m_levelStrokes;
    std::vector<int> m_positions;
    std::vector<TrendCurveState*> m_records;
    std::vector<XCross*> m_charts;
    TrendPaintState m_paint;
    Flags<CurveFlag> m_flags;
    int m_markerDistance;
    double m_halfInterval;
    bool m_begun = false;

    QPainter* m_device = nullptr;          ///< of the step
    std::shared_ptr<CurvePixels> m_pixels; ///< the state's, from the first curve to the end of the file
    std::optional<TrendCurvePainter> m_painter;
};
