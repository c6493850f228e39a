#include "features/thermal/paint/profile_chart.h"

#include "common/connector.h"
#include "common/numbers/numeric.h"
#include "engine/hooks/plugin_hooks.h"
#include "features/thermal/texts.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

#include <cmath>

namespace {

constexpr double Missing = std::numeric_limits<double>::quiet_NaN();
constexpr int MostDivisions = 10;
constexpr int ValueDivisions = 10;

float RoundDownToTen(float value)
{
    return std::floor(value / 10) * 10;
}

float RoundUpToTen(float value)
{
    return std::trunc((value + 9.99f) / 10) * 10;
}

/// The most divisions, up to ten, that end on whole points.
int EvenDivisions(int extent)
{
    for (int divisions = MostDivisions; divisions >= 2; --divisions) {
        if (extent % divisions == 0)
            return divisions;
    }
    return MostDivisions;
}

std::vector<double> Condense(std::span<const ProfileSample> samples, int points)
{
    const auto count = static_cast<std::int64_t>(samples.size());
    std::vector<double> curve(static_cast<std::size_t>(points), Missing);
    std::int64_t next = 0;
    for (std::int64_t run = 1; run <= points; ++run) {
        double sum = 0;
        int valid = 0;
        for (const std::int64_t end = run * count / points; next < end; ++next) {
            const ProfileSample& sample = samples[static_cast<std::size_t>(next)];
            if (sample.state == ProfileSampleState::Valid) {
                sum += sample.value;
                ++valid;
            }
        }
        if (valid > 0)
            curve[static_cast<std::size_t>(run - 1)] = sum / valid;
    }
    return curve;
}

std::vector<double> CurveOf(std::span<const ProfileSample> samples)
{
    std::vector<double> curve;
    curve.reserve(samples.size());
    for (const ProfileSample& sample : samples)
        curve.push_back(sample.state == ProfileSampleState::Valid ? sample.value : Missing);
    return curve;
}

void DrawCurve(QPainter& painter, const XCross& chart, const QPen& pen, std::span<const double> curve)
{
    constexpr double FarAway = 10000;
    const XCrossMarker& axis = chart.curves.front();
    painter.setPen(pen);
    QPolygonF stretch;
    const auto finish = [&] {
        if (stretch.size() == 1)
            painter.drawPoint(stretch.front());
        else
            painter.drawPolyline(stretch);
        stretch.clear();
    };
    for (std::size_t point = 0; point < curve.size(); ++point) {
        if (std::isnan(curve[point])) {
            finish();
            continue;
        }
        const double height = (curve[point] - axis.axisMinimum) / axis.unitsPerPixel;
        stretch += QPointF(chart.XToPixel(static_cast<double>(point) + 1),
                           chart.layout.plotBottom - std::clamp(height, -FarAway, FarAway));
    }
    finish();
}

QPen PenOf(Color color, int width, const XCross& chart)
{
    const double pixels = chart.printing ? double(width) * ProfileChart::PageDotsPerInch / PointsPerInch / 2 : width;
    return {ToQColor(chart.PrintColor(color)), pixels};
}

} // namespace

void ProfileChart::SetUp()
{
    m_held.reset();
    if (settings.scaling.IsEmpty() && settings.scaleMin == settings.scaleMax)
        settings.scaling.Set(ProfileScaling::Automatic);
}

void ProfileChart::Scale()
{
    double sum = 0;
    int count = 0;
    float lowest = std::numeric_limits<float>::max();
    float highest = std::numeric_limits<float>::lowest();
    for (const TVPWZoneInfo& line : settings.zones) {
        for (const ProfileSample& sample : line.samples) {
            if (sample.state != ProfileSampleState::Valid || !(sample.value <= InvalidPixelLimit))
                continue;
            lowest = std::min(lowest, sample.value);
            highest = std::max(highest, sample.value);
            sum += sample.value;
            ++count;
        }
    }
    if (count == 0 || settings.scaling.IsEmpty())
        return;
    if (settings.scaling.Has(ProfileScaling::AroundAverage)) {
        const auto average = static_cast<float>(sum / count);
        lowest = average - settings.averageMinus;
        highest = average + settings.averagePlus;
    }
    settings.scaleMin = RoundDownToTen(lowest);
    settings.scaleMax = RoundUpToTen(highest);
    if (settings.scaling.Has(ProfileScaling::HoldExtremes)) {
        const auto [heldMin, heldMax] = m_held.value_or(std::pair(settings.scaleMin, settings.scaleMax));
        settings.scaleMin = std::min(settings.scaleMin, heldMin);
        settings.scaleMax = std::max(settings.scaleMax, heldMax);
        m_held = {settings.scaleMin, settings.scaleMax};
    }
}

std::vector<ProfileChart::Curve> ProfileChart::MakeCurves(CProject* project, int& count, int& divisions) const
{
    std::vector<Curve> curves;
    for (const TVPWZoneInfo& line : settings.zones) {
        std::vector<float> values;
        for (const ProfileSample& sample : line.samples)
            values.push_back(sample.state == ProfileSampleState::Valid ? sample.value : float(LargestFloat));
        const std::optional<PluginProfile> own = Connected<PluginHooks>().DLLGetTVPInfo(project, values);
        if (own) {
            Curve& curve = curves.emplace_back();
            for (const float value : own->points)
                curve.push_back(value >= LargestFloat ? Missing : value);
            divisions = own->divisions > 0 ? own->divisions : divisions;
        } else {
            curves.push_back(settings.points > 0 ? Condense(line.samples, settings.points) : CurveOf(line.samples));
        }
        count = std::max(count, static_cast<int>(curves.back().size()));
    }
    return curves;
}

void ProfileChart::SetUpAxes(XCross& chart, const Rect& area, int kind, int points, int divisions, bool printing) const
{
    constexpr int FontHeight = 15, FontPoints = 12, BoldWeight = 700, ThinWeight = 100;
    constexpr Color GridColor = Rgb(200, 200, 200);
    chart.outerRect = area;
    chart.backgroundColor = 0xFFFFFF;
    chart.axisColor = 0;
    chart.gridColor = GridColor;
    chart.printing = printing;
    chart.labelFont = chart.titleFont =
        printing ? MakeFont("Tahoma", PageDotsPerInch * FontPoints / PointsPerInch, ThinWeight)
                 : MakeFont("Tahoma", FontHeight, BoldWeight);
    chart.flags.Set({ChartFlag::HorizontalGrid, ChartFlag::VerticalGrid, ChartFlag::WholeXLabels});
    std::array options{kind, chart.flags.Raw(), chart.x.tickEvery};
    Connected<PluginHooks>().DLLDrawOptions(options);
    chart.flags = Flags<ChartFlag>::FromRaw(options[1]);
    chart.x.tickEvery = std::max(options[2], 1);

    chart.x.mode = XAxisMode{AxisScaleFlag::FixedDivisions | AxisScaleFlag::WishedDivisions};
    chart.x.minimum = 1;
    chart.x.maximum = std::max(points, 2);
    chart.x.minimumSpan = 0;
    chart.x.divisions = divisions;
    chart.fixedPlotWidth = -1;
    chart.ResetMarkerSlots(true);
    chart.AddMarker({.drawn = true,
                     .scaleFlags = AxisScaleFlag::FixedDivisions,
                     .unitText = settings.temperatureUnit,
                     .axisMinimum = settings.scaleMin,
                     .axisMaximum = settings.scaleMax > settings.scaleMin ? settings.scaleMax : settings.scaleMin + 1,
                     .divisions = ValueDivisions});
}

void ProfileChart::Draw(QPainter& painter, const Rect& area, CProject* project, int kind, bool printing)
{
    constexpr QPoint HintPlace(10, 100);
    constexpr int UnitCharacters = 4;
    const PainterState state(painter);
    plotRect = {};
    if (settings.zones.empty()) {
        painter.setPen(Qt::black);
        TextOutResourceText(painter, area.left + HintPlace.x(), area.top + HintPlace.y(), text::ProfilesNotAvailable);
        return;
    }
    int points = 0;
    int divisions = settings.xDivisions > 0
                        ? std::max(settings.xDivisions - 1, 1)
                        : EvenDivisions(settings.points > 0 ? settings.points : settings.xLast - settings.xFirst);
    const std::vector<Curve> curves = MakeCurves(project, points, divisions);
    Scale();

    XCross chart;
    SetUpAxes(chart, area, kind, points, divisions, printing);
    chart.outerRect.top += GetCharCellSize(painter, chart.labelFont).height;
    chart.Draw(painter, {ChartPart::Everything, ChartPart::KeepBackground});
    const ChartLayout& layout = chart.layout;
    plotRect = {layout.plotLeft, layout.plotBottom - layout.plotHeight, layout.plotLeft + layout.plotWidth,
                layout.plotBottom};
    painter.setFont(chart.labelFont);
    painter.setPen(Qt::black);
    TextOutString(painter, plotRect.left - UnitCharacters * layout.label.width,
                  plotRect.top - layout.label.height * 3 / 2, u'[' + settings.temperatureUnit + u']');

    painter.setClipRect(ToQRect(plotRect), Qt::IntersectClip);
    painter.setRenderHint(QPainter::Antialiasing);
    for (std::size_t line = 0; line < curves.size(); ++line) {
        const TVPWZoneInfo& zone = settings.zones[line];
        if (zone.active)
            DrawCurve(painter, chart, PenOf(zone.color, zone.penWidth, chart), curves[line]);
    }
    DrawStatistics(painter, chart, curves, points);
}

void ProfileChart::DrawStatistics(QPainter& painter, const XCross& chart, std::span<const Curve> curves,
                                  int points) const
{
    const auto count = static_cast<std::size_t>(points);
    std::array<Curve, 3> results;
    results.fill(Curve(count, Missing));
    auto& [maximum, average, minimum] = results;
    std::vector<int> shown(count);
    for (std::size_t line = 0; line < curves.size(); ++line) {
        if (!settings.zones[line].active)
            continue;
        for (std::size_t point = 0; point < curves[line].size(); ++point) {
            const double value = curves[line][point];
            if (std::isnan(value))
                continue;
            const bool first = shown[point]++ == 0;
            maximum[point] = first ? value : std::max(maximum[point], value);
            minimum[point] = first ? value : std::min(minimum[point], value);
            average[point] = first ? value : average[point] + value;
        }
    }
    for (std::size_t point = 0; point < count; ++point)
        average[point] /= std::max(shown[point], 1);
    for (std::size_t kind = 0; kind < results.size(); ++kind) {
        const ProfileStatisticCurve& look = settings.statistics[kind];
        if (look.active)
            DrawCurve(painter, chart, PenOf(look.color, look.penWidth, chart), results[kind]);
    }
}

bool ProfilePage::PrintPage(QPainter& painter, const OutputArea& area, int /*page*/)
{
    const Rect pixels = ToRect(ScaleToArea(painter, area, ProfileChart::PageDotsPerInch));
    m_chart.Draw(painter, pixels, m_project, m_kind, true);
    const std::array place{m_chart.plotRect.left, m_chart.plotRect.top, m_chart.plotRect.Width(),
                           m_chart.plotRect.Height()};
    Connected<PluginHooks>().DLLDraw(painter, m_kind, place, true);
    return true;
}
