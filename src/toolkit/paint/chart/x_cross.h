#pragma once

#include "common/geometry/rect.h"
#include "toolkit/paint/chart/x_cross_marker.h"
#include "toolkit/paint/text_drawing.h"

#include <QFont>
#include <QStringList>

#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <vector>

enum class XAxisMode : int {
    Time = 0x1,
    RelativeTime = 0x2, ///< times are durations, plus RuntimeZoneOffset
    ExactStep = 0x8,
    RoundedRange = 0x400, ///< adopt the scale's rounded range; else the owner's is divided evenly
    Hours = 0x800,
    KeepStart = 0x1000, ///< the start is not moved onto a division; the mode of an XY display
    Category = 0x2000,
    CenteredCategory = 0x10000, ///< one more division, and labels in the middle of theirs
};

enum class ChartFlag : int {
    VerticalGrid = 0x1,
    HorizontalGrid = 0x2,
    NoXLabels = 0x4,
    ExtraDivision = 0x8, ///< one division is kept free at the right, and labels stand half a division further
    WholeXLabels = 0x10,
    KeepMargins = 0x20, ///< a plot that gets too small does not take the whole rectangle
    LabelsToTop = 0x40,
    UnitTexts = 0x80,
    CategoryLabels = 0x100,
};

/// What XCross::Draw draws.
enum class ChartPart : int {
    Everything = 0x1,
    XAxis = 0x2,
    ValueAxes = 0x4,
    KeepBackground = 0x8,
    NoGrid = 0x10,
};

/// The x axis as the owner asks for it. Scaling replaces the range and the divisions by those drawn.
struct ChartXAxis {
    Flags<XAxisMode> mode{XAxisMode::Time, XAxisMode::RoundedRange};
    double minimum = 0;
    double maximum = 0;
    int divisions = 10;
    int tickEvery = 1;
    double minimumSpan = 1; ///< of one division, when the range is too short to scale
    double timeFactor = 1;  ///< from x units to seconds
    int scaleFlagsOnce = 0; ///< AxisScaleFlag bits for the next scaling; only ExactStep stays
    bool roundEndTimes = true;
    std::optional<AxisTimeUnit> forcedTimeUnit;
    std::optional<int> labelOrigin; ///< the value of the first linear label, in place of the minimum
    std::array<QString, 2> titles;
    int titleIndex = 0;
    QStringList categoryLabels;
};

/// The result of scaling the x axis.
struct ChartXScale {
    double step = 1;
    double span = 1;
    double unitsPerPixel = 1;
    double timePower = 1;
    int exponent = 0;
    int timeTableIndex = 0;
    AxisTimeUnit timeUnit = AxisTimeUnit::SecondsAndMinutes;       ///< how the labels are written
    AxisTimeUnit scaledTimeUnit = AxisTimeUnit::SecondsAndMinutes; ///< as the scale gave it
};

/// Where things are. It stays valid after drawing, for curves, cursors and the grid.
struct ChartLayout {
    CharCell label;
    CharCell title;
    int labelOffset = 0; ///< from the x axis to the top of its labels
    int rightMargin = 0;
    int bottomMargin = 0;
    int axisColumnWidth = 70;
    int axesShown = 1;
    int maxIntegerDigits = 0;
    int maxDecimals = 0;
    int plotLeft = 0;
    int plotBottom = 0;
    int plotWidth = 1;
    int plotHeight = 1;
    int extraDivisionWidth = 0;
    Rect plotRect;
    std::vector<int> axisXPositions; ///< of the shown value axes, outermost first
    std::vector<int> xGridPositions;
    std::vector<int> yGridPositions; ///< of the innermost value axis, from its first division above the x axis
};

/// A digital chart: one row for each curve, with the names as a legend at the left.
struct StackedRows {
    bool enabled = false;
    int firstLegendEntry = 0;
    int legendLines = 0;
};

/// The coordinate system of a chart: an x axis, up to ten value axes, the grid and numbered markers. The owner fills
/// in the settings, adds the curves and calls Draw; TrendCurvePainter then draws into the plot rectangle. Coordinates
/// are pixels of the device, be it a window, an image or a page. One thread at a time.
class XCross {
public:
    static constexpr int MaxSlots = 10;

    XCross() = default;
    XCross(const XCross&) = delete;
    XCross& operator=(const XCross&) = delete;

    /// Appends a copy, which stays where it is until the curves are removed, and gives it the first free axis slot.
    XCrossMarker& AddMarker(const XCrossMarker& curve);
    /// Call it after setting slotCount and before adding curves. A changed count removes the curves in any case.
    void ResetMarkerSlots(bool removeCurves);
    void RemoveAllMarkers();

    void CalcLayout(QPainter& painter, Flags<ChartPart> parts);
    /// Gives the time unit as the scale chose it.
    AxisTimeUnit CalcXScale();
    /// Makes the plots of several laid-out charts start at the same x.
    static void AlignCharts(std::span<XCross* const> charts);

    void Draw(QPainter& painter, Flags<ChartPart> parts = ChartPart::Everything);
    /// The whole grid, or only its last divisions at the right.
    void DrawGrid(QPainter& painter, std::optional<int> lastDivisions = std::nullopt) const;
    /// Moves the x range, and draws the x axis and the grid of the divisions that came into view.
    void ScrollDivisions(QPainter& painter, int count);
    /// The owner repaints afterwards.
    void ToggleGrid();

    /// Black in place of a colour that would not show on paper.
    Color PrintColor(Color color) const;
    /// Whether this chart draws an x axis: a stacked one leaves that to its master.
    bool HasOwnXAxis() const { return !stacked.enabled || !master || master == this; }
    double XToPixel(double value) const { return layout.plotLeft + (value - x.minimum) / xScale.unitsPerPixel; }

    Rect outerRect; ///< axes and labels included
    ChartXAxis x;
    Flags<ChartFlag> flags;
    StackedRows stacked;
    const XCross* master = nullptr;
    std::vector<XCrossMarkerInfo> markers;

    Color backgroundColor = 0;
    Color axisColor = Rgb(192, 192, 192);
    Color gridColor = Rgb(128, 128, 128);
    QFont labelFont;
    QFont titleFont; ///< of the axis names; the chart turns it upright
    QFont valueFont; ///< of the values beside curve symbols
    QFont noteFont;  ///< of notes that are written upwards or downwards
    bool printing = false;
    bool monochrome = false;

    int slotCount = 1;
    int maxValueAxes = 1;
    int minimumAxisColumnWidth = 60;
    int firstAxisOffset = 0;
    int timesFrom = 0;        ///< no time on the x axis begins further left
    int fixedPlotWidth = 0;   ///< 0: a multiple of the divisions; below 0: all the room there is
    int fixedPlotHeight = 0;  ///< 0: all the room there is
    bool layoutValid = false; ///< lets the next Draw skip the layout
    std::optional<Rect> clip; ///< for the curves

    std::deque<XCrossMarker> curves;
    /// Names a curve before its axis or its line of the legend is drawn. Of thousands, few are.
    std::function<void(XCrossMarker&)> describe;
    std::vector<XCrossMarker*> axisSlots; ///< the curves that own a value axis, outermost first; null when free
    ChartLayout layout;
    ChartXScale xScale;

private:
    void CalcPlotHeight();
    void ScaleValueAxis(XCrossMarker& curve);
    void CalcAxisColumns();
    void FillOuterRect();
    AxisScaleInfo ScaleXRange();
    void DescribeShownCurves();
    void DrawAxisLines(QPainter& painter);
    void DrawMarkers(QPainter& painter) const;
};
