#include "features/consumption/paint/ra_chart.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/step_trace.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "features/consumption/data_points.h"
#include "features/consumption/texts.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/shared_fonts.h"

namespace {

constexpr Color Background = 0xFFFFFF;
constexpr Color GradientTop = 0xFFFAF0;
constexpr Color Ink = 0;
constexpr Color GridColor = Rgb(200, 200, 200);
constexpr int ThinWeight = 100;
constexpr int TitlePoints = 13;
constexpr int AxisPoints = 12;
constexpr int ScreenAxisFontHeight = 18;
constexpr int PageDotsPerInch = 200;
constexpr TimeValue EarliestPeriod = 1000000;

constexpr std::array DayNames{text::ShortMonday, text::ShortTuesday,  text::ShortWednesday, text::ShortThursday,
                              text::ShortFriday, text::ShortSaturday, text::ShortSunday};

QFont ChartFont(int height)
{
    return MakeFont("Tahoma", height, ThinWeight);
}

/// Labels each stretch of `seconds` with its number, counted from 0.
void LabelStretches(XCross& cross, int barCount, double barSeconds, double seconds,
                    const std::function<QString(int)>& label)
{
    cross.flags.Set(ChartFlag::CategoryLabels);
    cross.x.tickEvery = std::max(TruncateToInt(seconds / barSeconds), 1);
    for (int bar = 0; bar < barCount; bar += cross.x.tickEvery)
        cross.x.categoryLabels.append(label(TruncateToInt(bar * barSeconds / seconds)));
}

void FillBar(QPainter& painter, Rect bar, Color color, bool labelsEachBar)
{
    constexpr int Wide = 10, Medium = 6, Narrow = 4;
    constexpr int MoreRed = 40, MoreGreenAndBlue = 60, Darkest = 120;
    if (bar.Width() == 0)
        ++bar.right;
    else
        bar = bar.Inflated(bar.Width() > Medium && labelsEachBar ? -2 : bar.Width() > Narrow ? -1 : 0, 0);
    if (bar.Width() > Wide)
        FillGradientRect(painter, bar, color, AdjustColor(color, MoreRed, MoreGreenAndBlue, MoreGreenAndBlue, Darkest),
                         Qt::Horizontal);
    else
        FillRectColor(painter, bar, color);
}

} // namespace

bool RAChart::SetPeriod(CProject& project, TimeValue time, RAComputation mode)
{
    if (!project.HasRecordedData())
        return false;
    RAPeriod next = ComputeRAPeriod(analysis, time);
    if (next.range.first < EarliestPeriod)
        next.title.clear();
    keys = ResourceAnalysis(project, analysis, next.range, mode).value_or(QStringList());
    period = next;
    return true;
}

std::map<int, float> RAChart::Values() const
{
    const RADataPointMap points = GetDataPoints(analysis);
    const double divisor = analysis.display.divisor != 0 ? analysis.display.divisor : 1;
    std::map<int, float> values;
    for (const QString& key : keys) {
        const auto value = static_cast<float>(points.value(key).total / divisor);
        values[LeadingInt(key)] += std::isfinite(value) ? value : 0;
    }
    return values;
}

void RAChart::Draw(QPainter& painter, const Rect& rect, std::optional<int> printerDotsPerInch)
{
    const auto fontOf = [&](int points, const QFont& onScreen) {
        return printerDotsPerInch ? ChartFont(*printerDotsPerInch * points / PointsPerInch) : onScreen;
    };
    const PainterState state(painter);
    painter.setClipRect(rect.ToQRect(), Qt::IntersectClip);
    painter.setFont(fontOf(TitlePoints, DialogFont()));
    const int line = GetTextHeight(painter);
    FillGradientRect(painter, {rect.left, rect.top, rect.right, rect.top + 2 * line}, GradientTop, Background,
                     Qt::Vertical);
    FillGradientRect(painter, {rect.left, rect.top + 2 * line, rect.right, rect.bottom}, GradientTop, Background,
                     Qt::Vertical);

    QString title = period.title + "    " + analysis.windowTitle;
    m_axisBand = {};
    if (const std::map<int, float> values = Values(); !values.empty()) {
        XCross cross;
        cross.outerRect = {rect.left, rect.top + 3 * line, rect.right, rect.bottom};
        cross.backgroundColor = Background;
        cross.axisColor = Ink;
        cross.gridColor = GridColor;
        cross.printing = printerDotsPerInch.has_value();
        cross.labelFont = cross.titleFont = fontOf(AxisPoints, ChartFont(ScreenAxisFontHeight));
        SetUpXAxis(cross);
        SetUpYAxis(cross, values);
        cross.Draw(painter, {ChartPart::Everything, ChartPart::KeepBackground});
        DrawBars(painter, cross, values);
        m_axisBand = {rect.left, cross.layout.plotRect.top, cross.layout.plotLeft, cross.layout.plotBottom};

        double total = 0;
        for (const auto& [index, value] : values)
            total += value;
        title += Format("    %s: %1.2f %s", text::ConsumptionTotal, total, analysis.display.unit);
    }
    painter.setPen(ToQColor(Ink));
    TextOutString(painter, rect.left + std::max((rect.Width() - GetTextWidth(painter, title)) / 2, 0),
                  rect.top + line / 2, title);
}

void RAChart::SetUpXAxis(XCross& cross) const
{
    constexpr int ManyBars = 100;
    constexpr int BarsPerLabelOfMany = 10;
    const RARange range = analysis.range;
    const int count = CountPeriods(analysis, period.range.first);
    const int first = range == RARange::Year || range == RARange::Month ? 1 : 0;
    cross.flags.Set({ChartFlag::ExtraDivision, ChartFlag::WholeXLabels, ChartFlag::LabelsToTop, ChartFlag::UnitTexts});
    cross.fixedPlotWidth = -1;
    cross.x.mode = XAxisMode{AxisScaleFlag::FixedDivisions | AxisScaleFlag::WishedDivisions};
    cross.x.divisions = std::max(count - 1, 1);
    cross.x.minimum = first;
    cross.x.maximum = first + cross.x.divisions;

    const double bar = BarSeconds(analysis);
    const auto numberFrom = [](int origin) { return [origin](int index) { return QString::number(origin + index); }; };
    if (range == RARange::Week) {
        LabelStretches(cross, count, bar, SecondsPerDay,
                       [](int day) { return LoadResourceText(DayNames[day % DaysPerWeek]); });
    } else if (range == RARange::Month && analysis.unit >= RAUnit::Days) {
        LabelStretches(cross, count, bar, SecondsPerDay, numberFrom(1));
    } else if (range == RARange::Day && analysis.unit == RAUnit::Minutes) {
        LabelStretches(cross, count, bar, SecondsPerHour, numberFrom(0));
    } else {
        cross.x.tickEvery = count > ManyBars ? BarsPerLabelOfMany : 1;
        cross.flags.Assign(ChartFlag::CategoryLabels, analysis.interval > 1);
        for (int index = 0; index < count; index += cross.x.tickEvery)
            cross.x.categoryLabels.append(QString::number(TruncateToInt((first + index) * analysis.interval)));
    }
}

void RAChart::SetUpYAxis(XCross& cross, const std::map<int, float>& values) const
{
    constexpr int TallChart = 300;
    constexpr int FewLines = 5, ManyLines = 10, MostLines = 30;
    constexpr double LeastMaximum = 0.1;
    const RADisplaySettings& display = analysis.display;
    XCrossMarker axis{.drawn = true, .unitText = display.unit, .color = Ink};
    if (display.options.Has(RADisplayOption::ManualScale)) {
        axis.rangeMinimum = display.minimum;
        axis.rangeMaximum = display.maximum == display.minimum ? display.maximum + 1 : display.maximum;
        axis.divisions = std::clamp(display.lines, 2, MostLines);
        axis.scaleFlags = AxisScaleFlag::FixedDivisions;
    } else {
        axis.rangeMaximum = LeastMaximum;
        for (const auto& [index, value] : values) {
            axis.rangeMinimum = std::min<double>(axis.rangeMinimum, value);
            axis.rangeMaximum = std::max<double>(axis.rangeMaximum, value);
        }
        axis.divisions = cross.outerRect.Height() > TallChart ? ManyLines : FewLines;
        axis.scaleFlags = AxisScaleFlag::NearestCount;
    }
    axis.axisMinimum = axis.rangeMinimum;
    axis.axisMaximum = axis.rangeMaximum;
    cross.flags.Assign(ChartFlag::HorizontalGrid, display.options.Has(RADisplayOption::HorizontalLines));
    cross.ResetMarkerSlots(true);
    cross.AddMarker(axis);
}

void RAChart::DrawBars(QPainter& painter, const XCross& cross, const std::map<int, float>& values) const
{
    const ChartLayout& layout = cross.layout;
    const XCrossMarker& axis = cross.curves.front();
    const auto edge = [&](int index) {
        return layout.plotLeft + TruncateToInt(std::ceil(index * double(layout.plotWidth) / cross.x.divisions));
    };
    for (const auto& [index, value] : values) {
        const double share = std::clamp((value - axis.axisMinimum) / (axis.axisMaximum - axis.axisMinimum), 0.0, 1.0);
        FillBar(painter,
                {edge(index), layout.plotBottom - TruncateToInt(share * layout.plotHeight), edge(index + 1),
                 layout.plotBottom},
                analysis.display.color, cross.x.tickEvery == 1);
    }
}

bool RAChartPage::PrintPage(QPainter& painter, const OutputArea& area, int /*page*/)
{
    {
        const PainterState state(painter);
        m_chart.Draw(painter, ToRect(ScaleToArea(painter, area, PageDotsPerInch)), PageDotsPerInch);
    }
    const PainterState state(painter);
    const std::array place{area.rect.left(), area.rect.top(), area.rect.width(), area.rect.height()};
    Connected<PluginHooks>().DLLDraw(painter, static_cast<int>(WindowKind::ResourceAnalysis), place, true);
    return true;
}

namespace {

std::optional<RAChart> FindChart(CProject& project, const RAImageRequest& request, bool live)
{
    const ResourceAnalysisInfo* found = FindAnalysis(project, request.name, Qt::CaseInsensitive);
    for (const ResourceAnalysisInfo& analysis : project.settings.analyses) {
        if (!found && analysis.name.contains(request.name, Qt::CaseInsensitive))
            found = &analysis;
    }
    if (!found)
        return std::nullopt;

    TraceStep("SRAG1");
    RAChart chart(*found);
    const bool isKeptUp = std::exchange(chart.analysis.state->webFlag, live) && live;
    TraceStep("SRAG2");
    // The timer computes the present period for a page that asks again and again.
    const TimeRange range = ComputeRAPeriod(chart.analysis, request.time).range;
    if (const TimeValue now = GetProjectClock(project); isKeptUp && now >= range.first && now <= range.last)
        chart.SetPeriod(project, request.time, RAComputation::ListOnly);
    if (chart.keys.isEmpty())
        chart.SetPeriod(project, request.time);
    return chart;
}

} // namespace

bool SaveRAChartImage(CProject& project, const RAImageRequest& request, bool live)
{
    std::optional<RAChart> chart;
    request.onGuiThread([&] { chart = FindChart(project, request, live); });
    QImage image = chart ? NewPicture({request.width, request.height}) : QImage();
    if (image.isNull())
        return false;
    TraceStep("SRAG3");
    image.fill(ToQColor(Background));
    {
        QPainter painter(&image);
        TraceStep("SRAG4");
        chart->Draw(painter, ToRect(image.rect()));
    }
    TraceStep("SRAG5");
    return request.buffer ? CaptureDCToImage(image, *request.buffer, {request.format})
                          : CaptureDCToImage(image, request.fileName, {request.format});
}
