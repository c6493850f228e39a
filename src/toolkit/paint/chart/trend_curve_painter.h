#pragma once

#include "toolkit/paint/chart/curve_pixels.h"
#include "toolkit/paint/chart/trace_batch.h"
#include "toolkit/paint/chart/trend_curve_state.h"

#include <cmath>

class XCross;

/// Where the values of one curve lie in one chart.
struct CurveScale {
    int chart = 0;
    bool logarithmic = false;
    double axisMaximum = 0;
    double unitsPerPixel = 1;
    int plotTop = 0;
    int plotBottom = 0;
    bool isOutOfView = false; ///< a row of a stacked chart that is scrolled away
    /// In a stacked chart a curve knows only these two.
    struct Steps {
        int low = 0;
        int high = 0;
    };
    std::optional<Steps> steps;

    int YOf(double value) const
    {
        constexpr double HighLevel = 0.5;
        if (steps) [[unlikely]]
            return value < HighLevel ? steps->low : steps->high;
        return YOnAxis(logarithmic ? std::log10(value) : value);
    }
    int YOnAxis(double position) const
    {
        const double below = (axisMaximum - position) / unitsPerPixel;
        const double bounded = Bounded(below, -OffPlotPixels - plotTop, plotBottom + OffPlotPixels - plotTop);
        const int truncated = static_cast<int>(bounded);
        return plotTop + truncated + (truncated < bounded);
    }

    /// Keeps a pixel within bounds that an int holds; not-a-number gives the lower one.
    static double Bounded(double pixel, double lowest, double highest)
    {
        return pixel > lowest ? (pixel < highest ? pixel : highest) : lowest;
    }
};

/// Draws curves, sample by sample, into up to five charts that XCross has drawn. The first chart's x axis serves all.
/// Each curve lies above those before it, and the symbols and notes above all.
///
/// What is drawn is gathered first, and is complete after Flush or when the painter ends. A later painter on the same
/// states goes on where this one stopped. Make a new one when a layout or the set of curves changes.
class TrendCurvePainter {
public:
    /// Null curves are passed over. Everything given must outlive the painter. With `pixels`, which know what a former
    /// painter has drawn, the order also holds among curves that are too long to be gathered.
    TrendCurvePainter(QPainter& painter, std::span<XCross* const> charts, TrendPaintState& state,
                      std::span<TrendCurveState* const> curves, CurvePixels* pixels = nullptr);
    ~TrendCurvePainter();
    TrendCurvePainter(const TrendCurvePainter&) = delete;
    TrendCurvePainter& operator=(const TrendCurvePainter&) = delete;

    /// Adds the sample that the states hold now. Symbols stand at least `labelInterval` pixels apart.
    void DrawTrendCurves(int labelInterval, Flags<CurveFlag> flags, float commonValue = 0);
    /// Call it before drawing anything else that must lie above the curves, and before scrolling the picture.
    void Flush();

    /// For a picture that is drawn in steps, each with a QPainter of its own. It does not depend on where they end.
    void Pause();
    void GoOn(QPainter& painter);

    // For whoever looks at the samples that follow one another itself, and gives only the first of them to
    // DrawTrendCurves. Curves count without the null ones. The first two may be called by other threads meanwhile.
    int ColumnOf(double xValue) const;
    /// One for each chart that shows the curve.
    std::vector<CurveScale> ScalesOf(std::size_t curve) const;
    /// The size of the image on which the curve is drawn with a solid pen of one pixel, as PixelCover has it. Else
    /// empty.
    QSize ImageFor(std::size_t curve) const;
    /// What the curve has covered since, in the style that its state holds now.
    void AddLines(std::size_t curve, std::size_t scale, std::span<const QLine> lines);
    void AddRuns(std::size_t curve, std::size_t scale, std::span<const QLine> runs);
    void AddDots(std::size_t curve, std::size_t scale, std::span<const QLine> rows);
    /// So many it gathers at most.
    static std::int64_t MostSamples(std::size_t curveCount);
    /// So many samples more have passed, and the states hold the last of them.
    void PassSamples(std::size_t count);

private:
    /// One curve in one chart, with the scale of its axis at hand.
    struct Trace : CurveScale {
        TraceBatch batch;
    };
    /// The values of a curve that follow its last point within the same pixel column. Only their extremes matter.
    struct Column {
        bool open = false; ///< the last point was drawn, and nothing but lines can follow it here
        bool filled = false;
        TraceBatch::Style style;
        double lowest = 0;
        double highest = 0;
        double last = 0;
    };
    struct Curve {
        TrendCurveState* state = nullptr;
        bool anyLogarithmic = false;
        bool anyStacked = false;
        Column column;
        std::span<Trace> traces;
    };
    /// A dot, and the line that leads to it.
    struct ProfilePoint {
        int chart = 0;
        TraceBatch::Style style;
        QPoint at;
        std::optional<QPoint> previous;
    };
    /// What one sample keeps for each chart.
    struct ChartProgress {
        std::optional<QPoint> lastProfilePoint;
        std::optional<int> baselineY;
    };
    struct Sample {
        int x = 0;
        bool inRange = true;
        int labelInterval = 0;
        Flags<CurveFlag> flags;
        PerChart<ChartProgress> charts;
    };
    /// A symbol, or a note, that waits to be drawn above the lines.
    struct Mark {
        int chart = 0;
        Point at;
        const TrendCurveState* curve = nullptr;
        std::optional<std::size_t> note;
        Color dotColor = 0;
        float value = 0;
        bool writeValue = false;
    };

    int PixelOf(double xOffset) const;
    static Flags<CurveStatus> StatusOf(const Curve& curve, double value);
    bool ExtendColumn(Curve& curve);
    void CloseColumn(Curve& curve);
    void AddSample(Sample& sample, Curve& curve, float commonValue);
    void AddPoint(Sample& sample, TrendCurveState& curve, Trace& trace, double value);
    void PlaceRow(CurveScale& scale, int row) const;
    QPoint AddStep(const Sample& sample, TrendCurveState& curve, Trace& trace, double value);
    QPoint AddProfilePoint(Sample& sample, TrendCurveState& curve, Trace& trace, int y);
    void DrawBar(Sample& sample, const TrendCurveState& curve, const Trace& trace, QPoint at);
    void DrawBaselines(const Sample& sample);
    void DrawProfilePoint(const ProfilePoint& point);
    void AddBands(const Sample& sample, Curve& curve);
    void AddSymbol(const Sample& sample, TrendCurveState& curve, int chart, QPoint at, float value);
    void StaggerSymbols(const Sample& sample, const TrendCurveState& first, int chart, int x);
    void AddNotes(TrendCurveState& curve, int chart, QPoint at);
    void ClipTo(QPainter& painter, int chart) const;
    void CountSamples(std::size_t count);
    void DrawGathered(bool atEnd);
    void DrawTraces(int chart, bool atEnd);
    void DrawLines(std::span<const QLine> lines, const QPen& pen, int layer);
    void DrawDots(std::span<const QPoint> dots, const QColor& color, int layer);
    void DrawMarks(QPainter& painter) const;
    void DrawMarksApart();
    void KeepMarksAbove();

    QPainter* m_painter; ///< null during a pause
    CurvePixels* const m_pixels;
    std::vector<const XCross*> m_charts;
    TrendPaintState& m_state;
    std::vector<Curve> m_curves;
    std::vector<Trace> m_traces; ///< of the curves, in their order
    std::vector<ProfilePoint> m_profile;
    std::vector<Mark> m_marks;
    QImage m_markImage;         ///< those that became too many to be gathered
    std::size_t m_gathered = 0; ///< samples
    bool m_complete = true;
};
