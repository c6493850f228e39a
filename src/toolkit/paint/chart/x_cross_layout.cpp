#include "toolkit/paint/chart/x_cross.h"

#include "common/format.h"
#include "common/numbers/numeric.h"

#include <algorithm>

namespace {

constexpr int MinimumPlotLines = 2;
constexpr int MinimumPlotCharacters = 15;
constexpr int MasterLegendWidth = 100;
constexpr int LegendOverhang = 50;
constexpr int HourDivisions = 10;
constexpr double FallbackUnitsPerPixel = 0.001;

/// The decimals that a label needs for this value, or none when it is whole.
std::optional<int> DecimalsOf(double value, int maxDecimals)
{
    if (IsNearlyEqual(value, std::round(value)))
        return std::nullopt;
    const QString general = Format("%g", value);
    const QString fixed = Format("%1.*f", maxDecimals, value);
    const QString& shorter = general.size() <= fixed.size() && !general.contains(u'e') ? general : fixed;
    return shorter.contains(u'.') ? std::optional(static_cast<int>(shorter.size()) - 2) : std::nullopt;
}

Rect PlotRect(const ChartLayout& layout)
{
    return {layout.plotLeft, layout.plotBottom - layout.plotHeight, layout.plotLeft + layout.plotWidth,
            layout.plotBottom};
}

} // namespace

void XCross::CalcLayout(QPainter& painter, Flags<ChartPart> parts)
{
    layout.label = GetCharCellSize(painter, labelFont);
    layout.title = GetCharCellSize(painter, titleFont);
    layout.rightMargin = 3 * layout.label.width;
    layout.labelOffset = layout.label.height - 2;
    CalcPlotHeight();
    if (parts.HasAny({ChartPart::Everything, ChartPart::ValueAxes}))
        CalcAxisColumns();

    layout.plotLeft = outerRect.left + layout.axesShown * layout.axisColumnWidth;
    layout.plotWidth = std::max(outerRect.right - layout.plotLeft - layout.rightMargin, 1);
    layout.extraDivisionWidth =
        flags.Has(ChartFlag::ExtraDivision) ? layout.plotWidth / (std::max(x.divisions, 1) + 1) : 0;
    layout.plotWidth -= layout.extraDivisionWidth;
    layout.plotBottom = outerRect.bottom - layout.bottomMargin;

    const bool tooSmall = layout.plotHeight < MinimumPlotLines * layout.label.height || layout.axesShown == 0;
    if (tooSmall && !flags.Has(ChartFlag::KeepMargins))
        FillOuterRect();
    layout.plotRect = PlotRect(layout);
}

void XCross::CalcPlotHeight()
{
    const int line = layout.label.height;
    layout.bottomMargin = 0;
    if (!HasOwnXAxis()) {
        layout.plotHeight = std::max(outerRect.Height(), 1);
        return;
    }
    if (fixedPlotHeight > 0) {
        layout.plotHeight = fixedPlotHeight;
        layout.bottomMargin = outerRect.Height() - fixedPlotHeight - layout.title.height;
        return;
    }
    int topReserve = 0;
    if (std::ranges::any_of(curves, &XCrossMarker::IsLogarithmic))
        topReserve = flags.Has(ChartFlag::LabelsToTop) ? line * 3 / 2 : line / 2;
    for (const int labelLines : {2, 1}) {
        layout.bottomMargin = labelLines * line + layout.labelOffset;
        layout.plotHeight = outerRect.Height() - line / 2 - topReserve - layout.bottomMargin;
        if (layout.plotHeight >= MinimumPlotLines * line)
            break;
    }
}

void XCross::ScaleValueAxis(XCrossMarker& curve)
{
    AxisScaleInfo scale{.minimum = curve.axisMinimum,
                        .maximum = curve.axisMaximum == curve.axisMinimum ? curve.axisMinimum + 1 : curve.axisMaximum,
                        .divisions = std::max(curve.divisions, 1),
                        .flags = curve.scaleFlags,
                        .groupSize = std::max(curve.labelEvery, 1)};
    ComputeAxisScale(scale);

    int decimals = 0;
    if (!curve.options.Has(CurveOption::NoDecimals)) {
        decimals = DecimalsOf(scale.scaledStep, curve.maxDecimals)
                       .value_or(DecimalsOf(scale.scaledMinimum, curve.maxDecimals).value_or(0));
    }
    const double largest = std::max(std::abs(scale.scaledMinimum), std::abs(scale.scaledMaximum));
    layout.maxIntegerDigits = std::max({layout.maxIntegerDigits, DecimalExponent(largest) + 1, 1});
    layout.maxDecimals = std::max(layout.maxDecimals, decimals);

    curve.decimals = std::min(decimals, curve.maxDecimals);
    curve.axisMinimum = scale.minimum;
    curve.axisMaximum = scale.maximum;
    curve.labelStep = scale.scaledStep;
    curve.exponent = TruncateToInt(scale.exponent);
    curve.firstLabel = scale.scaledMinimum;
    curve.divisions = std::max(scale.divisions, 1);
    curve.unitsPerPixel = (scale.maximum - scale.minimum) / std::max(layout.plotHeight, 1);
}

void XCross::CalcAxisColumns()
{
    if (stacked.enabled) {
        layout.axisColumnWidth =
            HasOwnXAxis() ? MasterLegendWidth : master->layout.plotLeft - master->outerRect.left + LegendOverhang;
        layout.axesShown = 1;
        return;
    }
    layout.maxIntegerDigits = 0;
    layout.maxDecimals = 0;
    int withAxis = 0;
    for (XCrossMarker& curve : curves) {
        ScaleValueAxis(curve);
        withAxis += !curve.options.Has(CurveOption::NoAxis);
    }
    const int characters = layout.maxIntegerDigits + layout.maxDecimals + 1;
    layout.axisColumnWidth =
        std::max({characters * layout.label.width + layout.label.height * 3 / 2, minimumAxisColumnWidth, 1});

    const int wanted = std::max(std::min(withAxis, maxValueAxes), 1);
    const int room = outerRect.Width() - layout.rightMargin - MinimumPlotCharacters * layout.label.width;
    // A plot whose width is given needs no room made for it.
    layout.axesShown = fixedPlotWidth > 0 ? wanted : std::clamp(room / layout.axisColumnWidth, 0, wanted);
}

void XCross::FillOuterRect()
{
    layout.plotLeft = outerRect.left;
    layout.plotBottom = outerRect.bottom;
    layout.plotWidth = std::max(outerRect.Width(), 1);
    layout.plotHeight = std::max(outerRect.Height(), 1);
    layout.axesShown = 0;
    layout.extraDivisionWidth = 0;
    xScale.unitsPerPixel = x.maximum == x.minimum ? FallbackUnitsPerPixel : (x.maximum - x.minimum) / layout.plotWidth;
    for (XCrossMarker& curve : curves)
        curve.unitsPerPixel = (curve.axisMaximum - curve.axisMinimum) / layout.plotHeight;
}

AxisScaleInfo XCross::ScaleXRange()
{
    constexpr int PassedOnce = AxisScaleFlag::NoWidening | AxisScaleFlag::ExactStep | AxisScaleFlag::FixedDivisions |
                               AxisScaleFlag::KeepStart | AxisScaleFlag::FineSpans | AxisScaleFlag::KeepEnd;
    AxisScaleInfo wish{.minimum = x.minimum,
                       .maximum = x.maximum == x.minimum ? x.minimum + 1 : x.maximum,
                       .divisions = std::max(x.divisions, 1),
                       .flags = (x.scaleFlagsOnce & PassedOnce) | x.mode.Raw()};
    x.scaleFlagsOnce &= AxisScaleFlag::ExactStep;

    const auto scaled = [](AxisScaleInfo scale) {
        ComputeAxisScale(scale);
        return scale;
    };
    if (const auto category = x.mode & Flags{XAxisMode::Category, XAxisMode::CenteredCategory}; !category.IsEmpty()) {
        wish.maximum = x.maximum;
        wish.flags = category.Raw();
        return scaled(wish);
    }
    if (x.mode.Has(XAxisMode::Hours)) {
        wish.divisions = HourDivisions;
        wish.flags &= ~Flags{XAxisMode::Time, XAxisMode::Hours}.Raw();
        if (!x.mode.Has(XAxisMode::RoundedRange))
            return wish;
        // Rounding its limits would undo a scroll by one division.
        if (wish.flags & AxisScaleFlag::ExactStep)
            wish.flags |= AxisScaleFlag::FixedDivisions;
    } else if (x.mode.Has(XAxisMode::KeepStart)) {
        wish.flags |= AxisScaleFlag::KeepStart;
    }
    const AxisScaleInfo scale = scaled(wish);
    if (scale.step >= x.minimumSpan / wish.divisions)
        return scale;
    wish.maximum = wish.minimum + wish.divisions * x.minimumSpan;
    return scaled(wish);
}

AxisTimeUnit XCross::CalcXScale()
{
    const AxisScaleInfo scale = ScaleXRange();
    const bool rounded = x.mode.Has(XAxisMode::RoundedRange);
    const bool centered = x.mode.Has(XAxisMode::CenteredCategory);
    x.divisions = std::max(scale.divisions, 1);
    if (rounded) {
        x.minimum = scale.minimum;
        x.maximum = scale.maximum;
    }
    xScale.span = x.maximum - x.minimum;
    if (centered || xScale.span == 0)
        xScale.span += 1;
    xScale.step = rounded ? scale.step : xScale.span / x.divisions;
    xScale.exponent = TruncateToInt(scale.exponent);
    xScale.timePower = PowerOfTen(scale.exponent);
    xScale.timeTableIndex = scale.tableIndex;
    xScale.scaledTimeUnit = scale.timeUnit;
    // Divisions that are not aligned to the calendar can only be labelled with the time of day.
    const bool keepsUnit = rounded || scale.timeUnit > AxisTimeUnit::TenDaysOrMore;
    xScale.timeUnit = x.forcedTimeUnit.value_or(keepsUnit ? scale.timeUnit : AxisTimeUnit::SecondsAndMinutes);

    if (fixedPlotWidth > 0)
        layout.plotWidth = fixedPlotWidth;
    else if (fixedPlotWidth == 0 && layout.plotWidth >= x.divisions)
        layout.plotWidth -= layout.plotWidth % x.divisions;
    xScale.unitsPerPixel = xScale.span / std::max(layout.plotWidth, 1);
    if (xScale.unitsPerPixel == 0)
        xScale.unitsPerPixel = FallbackUnitsPerPixel;
    return scale.timeUnit;
}

void XCross::AlignCharts(std::span<XCross* const> charts)
{
    int plotLeft = std::numeric_limits<int>::min();
    for (const XCross* chart : charts)
        plotLeft = std::max(plotLeft, chart->layout.plotLeft);
    for (XCross* chart : charts) {
        ChartLayout& layout = chart->layout;
        layout.plotLeft = plotLeft;
        layout.plotWidth = std::max(chart->outerRect.right - plotLeft - layout.rightMargin, 1);
        layout.plotRect = PlotRect(layout);
        if (chart->flags.Has(ChartFlag::ExtraDivision))
            layout.plotWidth -= layout.extraDivisionWidth;
    }
}
