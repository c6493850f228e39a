#include "features/thermal/paint/thermal_image_renderer.h"

#include "common/files/files.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "features/thermal/paint/thermal_pixels.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

#include <QFontMetrics>
#include <QRegion>

#include <cmath>

namespace {

constexpr int BoldWeight = 700;
constexpr int ThinWeight = 100;
constexpr int ScreenDotsPerInch = 96;
constexpr int ColorBarWidth = 20;
constexpr int AxisColumnWidth = 80;
constexpr int HeadAndFoot = 59; ///< of the chart, above and below the image
constexpr int RightMargin = 20;
constexpr int LeastPlotWidth = 100;
constexpr float AbsoluteZero = -273.15f;

/// Pixels of the screen in those of the output.
int Scaled(int pixels, ThermalOutput output)
{
    return output == ThermalOutput::Page ? pixels * ThermoImageRenderer::PageDotsPerInch / ScreenDotsPerInch : pixels;
}

QFont LabelFont(ThermalOutput output, int screenHeight, int pagePoints)
{
    return output == ThermalOutput::Page
               ? MakeFont("Tahoma", ThermoImageRenderer::PageDotsPerInch * pagePoints / PointsPerInch, ThinWeight)
               : MakeFont("Tahoma", screenHeight, BoldWeight);
}

int DecimalsFor(float span, bool hasRows)
{
    constexpr float TwoDecimalsUpTo = 10, OneDecimalUpTo = 20;
    if (!hasRows)
        return span < OneDecimalUpTo ? 1 : 0;
    return span <= 1 ? 3 : span <= TwoDecimalsUpTo ? 2 : span <= OneDecimalUpTo ? 1 : 0;
}

/// The border of a region, as wide as the frame of a zone in alarm.
QRegion FrameOf(const QRegion& region)
{
    constexpr int Thickness = 5;
    const QRegion outside = QRegion(region.boundingRect().adjusted(-1, -1, 1, 1)) - region;
    QRegion reach;
    for (const QRect& part : outside)
        reach += part.adjusted(-Thickness, -Thickness, Thickness, Thickness);
    return region & reach;
}

} // namespace

void ThermoImageRenderer::Init()
{
    m_range.Reset(record);
    upperShift = lowerShift = 0;
    m_overlay = {};
    if (record.imageFlags.Has(ThermalImageFlag::Overlay) && FileExists(record.overlayImagePath))
        m_overlay.Load(record.overlayImagePath);
}

void ThermoImageRenderer::TakeFrame()
{
    if (!frozen && record.frameBuffer) {
        if (const std::uint64_t number = record.frameBuffer->Number();
            number != m_frameNumber || frame.pixels.empty()) {
            m_frameNumber = number;
            record.frameBuffer->CopyTo(frame);
        }
    }
    if (frame.width > 0 && frame.height > 0) {
        record.width = frame.width;
        record.height = frame.height;
    }
}

ThermoImageRenderer::Limits ThermoImageRenderer::ColorLimits() const
{
    const float low = std::max(record.scaleMin - lowerShift, AbsoluteZero);
    const float high = record.scaleMax - upperShift;
    return {low, high > low ? high : low + 1};
}

bool ThermoImageRenderer::HasPixelYAxis() const
{
    return record.hasRows && record.displayFlags.Has(ThermalDisplayFlag::PixelYAxis);
}

bool ThermoImageRenderer::IsFitted(ThermalOutput output) const
{
    return output != ThermalOutput::Screen || record.displayFlags.Has(ThermalDisplayFlag::FitToWindow);
}

void ThermoImageRenderer::Draw(QPainter& painter, const Rect& area, ThermalOutput output)
{
    TakeFrame();
    if (record.displayFlags.Has(ThermalDisplayFlag::SuppressDrawing) || record.width <= 0 || record.height <= 0)
        return;
    m_range.Follow(record, frame.pixels);

    const PainterState state(painter);
    const QMargins margins = overlayTexts ? overlayTexts->margins : QMargins();
    const Limits limits = ColorLimits();
    XCross chart;
    SetUpChart(chart, ToRect(ToQRect(area).marginsRemoved(margins)), output);
    SetUpScales(chart, limits);
    if (record.hasRows)
        DrawImage(painter, chart, limits, output);
    else
        DrawSensorLine(painter, chart);
    scaleRect = {area.left, imageRect.top, imageRect.left, imageRect.bottom};

    painter.setFont(chart.labelFont);
    showsAlarmFrames = false;
    if (output == ThermalOutput::Screen && record.displayFlags.Has(ThermalDisplayFlag::AlarmFrames))
        DrawAlarmFrames(painter);
    if (record.displayFlags.Has(ThermalDisplayFlag::ShowZones))
        DrawZones(painter);
    DrawOverlayTexts(painter, area);
}

void ThermoImageRenderer::SetUpChart(XCross& chart, const Rect& area, ThermalOutput output) const
{
    constexpr int FontHeight = 15, FontPoints = 15, Divisions = 8;
    chart.outerRect = area;
    if (!HasPixelYAxis())
        chart.outerRect.left += Scaled(RangeBarWidth, output);
    chart.backgroundColor = 0xFFFFFF;
    chart.axisColor = 0;
    chart.gridColor = 0x808080;
    chart.labelFont = chart.titleFont = LabelFont(output, FontHeight, FontPoints);
    // The unit stands above the topmost label. An image leaves more room there than a curve.
    const int lineHeight = QFontMetrics(chart.labelFont).height();
    chart.outerRect.top += record.hasRows ? lineHeight / 2 : lineHeight * 3 / 2;
    chart.printing = output == ThermalOutput::Page;
    chart.flags.Set(ChartFlag::KeepMargins);
    chart.minimumAxisColumnWidth = Scaled(AxisColumnWidth, output);
    if (!HasPixelYAxis() && record.hasRows && !record.displayFlags.Has(ThermalDisplayFlag::HideColorBar))
        chart.firstAxisOffset = -Scaled(ColorBarWidth, output);

    chart.x.mode = XAxisMode{AxisScaleFlag::FixedDivisions | AxisScaleFlag::WishedDivisions};
    if (record.imageFlags.Has(ThermalImageFlag::UserAxes)) {
        chart.x.minimum = record.xAxisFirst;
        chart.x.maximum = record.xAxisLast;
        chart.x.divisions = std::max(record.xDivisions, 1);
    } else {
        chart.x.maximum = std::max(record.width - 1, 1);
        chart.x.divisions = Divisions;
        chart.flags.Set(ChartFlag::WholeXLabels);
    }
    chart.x.minimumSpan = 0;
}

void ThermoImageRenderer::SetUpScales(XCross& chart, const Limits& limits) const
{
    constexpr int ColorDivisions = 10, RowDivisions = 8;
    constexpr Color RowColor = 0x808080;
    chart.slotCount = chart.maxValueAxes = HasPixelYAxis() ? 2 : 1;
    chart.ResetMarkerSlots(true);
    chart.AddMarker({.drawn = true,
                     .scaleFlags = AxisScaleFlag::FixedDivisions,
                     .unitText = record.temperatureUnit,
                     .maxDecimals = DecimalsFor(limits.high - limits.low, record.hasRows),
                     .axisMinimum = limits.low,
                     .axisMaximum = limits.high,
                     .divisions = ColorDivisions});
    if (!HasPixelYAxis())
        return;
    const bool user = record.imageFlags.Has(ThermalImageFlag::UserAxes);
    chart.AddMarker({.drawn = true,
                     .scaleFlags = AxisScaleFlag::FixedDivisions | AxisScaleFlag::WishedDivisions,
                     .color = RowColor,
                     .maxDecimals = user ? 2 : 0,
                     .axisMinimum = user ? record.yAxisFirst : 0,
                     .axisMaximum = user ? record.yAxisLast : static_cast<double>(record.height - 1),
                     .divisions = user ? std::max(record.yDivisions, 1) : RowDivisions});
}

void ThermoImageRenderer::DrawAxes(QPainter& painter, XCross& chart) const
{
    const bool withColumns = record.displayFlags.Has(ThermalDisplayFlag::PixelXAxis);
    chart.Draw(painter, withColumns ? Flags{ChartPart::Everything, ChartPart::KeepBackground, ChartPart::NoGrid}
                                    : Flags{ChartPart::ValueAxes, ChartPart::NoGrid});
    const int characters = HasPixelYAxis() ? 1 : 6;
    const PainterState state(painter);
    painter.setFont(chart.labelFont);
    painter.setPen(Qt::black);
    const int axis = chart.layout.axisXPositions.empty() ? chart.layout.plotLeft : chart.layout.axisXPositions.front();
    TextOutString(painter, axis - characters * chart.layout.label.width,
                  chart.layout.plotRect.top - chart.layout.label.height * 3 / 2, record.temperatureUnit);
}

void ThermoImageRenderer::DrawImage(QPainter& painter, XCross& chart, const Limits& limits, ThermalOutput output)
{
    chart.fixedPlotWidth = record.width;
    chart.CalcLayout(painter, ChartPart::Everything);
    const int axesWidth = chart.layout.axesShown * chart.layout.axisColumnWidth;
    if (output == ThermalOutput::Screen)
        m_axesWidth = axesWidth + (HasPixelYAxis() ? 0 : RangeBarWidth);
    double scale = zoom;
    if (IsFitted(output)) {
        const int room = chart.outerRect.Width() - axesWidth;
        const int width = room - Scaled(RightMargin, output);
        const int height = chart.outerRect.Height() - Scaled(HeadAndFoot, output);
        scale = std::min(double(width) / record.width, double(height) / record.height);
        scale = std::max(scale, double(std::min(LeastPlotWidth, room)) / record.width);
    }
    chart.fixedPlotWidth = std::max(TruncateToInt(record.width * scale), 1);
    chart.fixedPlotHeight = std::max(TruncateToInt(record.height * scale), 1);
    DrawAxes(painter, chart);
    const ChartLayout& layout = chart.layout;
    imageRect = {layout.plotLeft, layout.plotBottom - chart.fixedPlotHeight, layout.plotLeft + chart.fixedPlotWidth,
                 layout.plotBottom};
    if (!record.displayFlags.Has(ThermalDisplayFlag::HideColorBar))
        DrawColorBar(painter, chart, output);

    FillPixels(limits);
    {
        const PainterState state(painter);
        // Enlarged, each pixel stays a square of its colour.
        painter.setRenderHint(QPainter::SmoothPixmapTransform, scale < 1);
        painter.drawImage(ToQRect(imageRect.Translated(1, 0)), m_image);
        DrawOverlayImage(painter);
    }
    DrawIsotherms(painter, output);
}

void ThermoImageRenderer::DrawColorBar(QPainter& painter, const XCross& chart, ThermalOutput output) const
{
    const ThermalPalette& palette = GetThermalPalette(record.paletteIndex);
    const auto count = static_cast<int>(palette.size());
    QImage bar(1, count, QImage::Format_RGB32);
    for (int row = 0; row < count; ++row)
        bar.setPixelColor(0, row, ToQColor(palette[static_cast<std::size_t>(count - 1 - row)]));
    const int width = Scaled(ColorBarWidth, output);
    const std::vector<int>& axes = chart.layout.axisXPositions;
    const int left = HasPixelYAxis() && !axes.empty() ? axes.front() + 1 : imageRect.left - width;
    painter.drawImage(QRect(left, imageRect.top, width, imageRect.Height()), bar);
}

void ThermoImageRenderer::FillPixels(const Limits& limits)
{
    const QSize size(record.width, record.height);
    if (m_image.size() != size)
        m_image = QImage(size, QImage::Format_RGB32);
    if (frame.pixels.size() < record.FrameSize())
        m_image.fill(Qt::white);
    if (m_image.isNull() || frame.pixels.empty())
        return;

    const ThermalPalette& palette = GetThermalPalette(record.paletteIndex);
    std::array<QRgb, std::tuple_size_v<ThermalPalette>> colors;
    std::ranges::transform(palette, colors.begin(), [](Color color) { return ToQColor(color).rgb(); });
    const QRgb invalid = ToQColor(record.invalidPixelColor).rgb();
    const auto last = static_cast<float>(colors.size() - 1);
    const float perDegree = static_cast<float>(colors.size()) / (limits.high - limits.low);

    const bool mirrorsColumns = record.mirrorFlags.Has(ThermalMirrorFlag::Horizontal);
    const bool mirrorsRows = record.mirrorFlags.Has(ThermalMirrorFlag::Vertical);
    const int step = mirrorsColumns ? -1 : 1;
    int row = 0;
    int columnsLeft = 0;
    QRgb* target = nullptr;
    VisitTemperatures(record, frame.pixels, [&](float temperature) {
        if (columnsLeft == 0) {
            columnsLeft = size.width();
            target = reinterpret_cast<QRgb*>(m_image.scanLine(mirrorsRows ? size.height() - 1 - row : row)) +
                     (mirrorsColumns ? size.width() - 1 : 0);
            ++row;
        }
        *target = temperature <= InvalidPixelLimit
                      ? colors[static_cast<std::size_t>(std::clamp((temperature - limits.low) * perDegree, 0.0f, last))]
                      : invalid;
        target += step;
        --columnsLeft;
    });
}

void ThermoImageRenderer::DrawOverlayImage(QPainter& painter)
{
    if (!m_overlay.IsLoaded())
        return;
    painter.setClipRect(ToQRect(imageRect.Translated(1, 0)), Qt::IntersectClip);
    m_overlay.DrawTransparent(painter, imageRect.left + 1, imageRect.top,
                              m_overlay.GetWidth() * imageRect.Width() / record.width,
                              m_overlay.GetHeight() * imageRect.Height() / record.height, record.transparencyColor);
}

void ThermoImageRenderer::DrawSensorLine(QPainter& painter, XCross& chart)
{
    DrawAxes(painter, chart);
    const ChartLayout& layout = chart.layout;
    imageRect = {layout.plotLeft, layout.plotBottom - layout.plotHeight, layout.plotLeft + layout.plotWidth,
                 layout.plotBottom};
    const XCrossMarker& scale = chart.curves.front();
    const double perPixel = double(imageRect.Width()) / std::max(record.width - 1, 1);
    QPolygonF curve;
    VisitTemperatures(record, frame.pixels, [&](float temperature) {
        constexpr double FarAway = 10000;
        const double height = (temperature - scale.axisMinimum) / scale.unitsPerPixel;
        curve += QPointF(imageRect.left + static_cast<double>(curve.size()) * perPixel,
                         imageRect.bottom - (std::isnan(height) ? 0 : std::clamp(height, -FarAway, FarAway)));
    });
    const PainterState state(painter);
    painter.setClipRect(ToQRect(imageRect), Qt::IntersectClip);
    painter.setPen(Qt::black);
    painter.drawPolyline(curve);
}

QSize ThermoImageRenderer::RequiredSize() const
{
    const int axes = m_axesWidth > 0 ? m_axesWidth : RangeBarWidth + (HasPixelYAxis() ? 2 : 1) * AxisColumnWidth;
    return {TruncateToInt(record.width * zoom) + RightMargin + axes, TruncateToInt(record.height * zoom) + HeadAndFoot};
}

Rect ThermoImageRenderer::ZoneScreenRect(const ZoneInfo& zone) const
{
    const double perColumn = double(imageRect.Width()) / std::max(record.hasRows ? record.width : record.width - 1, 1);
    const int left = imageRect.left + TruncateToInt(perColumn * zone.x1);
    const int right = imageRect.left + TruncateToInt(perColumn * zone.x2);
    if (!record.hasRows)
        return {std::max(left, 1), imageRect.top, right, imageRect.bottom};
    const double perRow = double(imageRect.Height()) / std::max(record.height, 1);
    return {left, imageRect.top + TruncateToInt(perRow * zone.y1), right,
            imageRect.top + TruncateToInt(perRow * zone.y2)};
}

QLine ThermoImageRenderer::ZoneScreenLine(const ZoneInfo& zone) const
{
    const Rect ends = ZoneScreenRect(zone);
    return {ends.left, ends.top, ends.right, ends.bottom};
}

void ThermoImageRenderer::ScreenRectToZone(const Rect& rect, ZoneInfo& zone) const
{
    const auto toPixels = [](int offset, int plot, int pixels, float last) {
        return std::clamp(static_cast<float>(double(offset) * pixels / std::max(plot, 1)), 0.0f, std::max(last, 0.0f));
    };
    const int columns = record.hasRows ? record.width : record.width - 1;
    const auto lastColumn = static_cast<float>(record.width - 1);
    zone.x1 = toPixels(rect.left - imageRect.left, imageRect.Width(), columns, lastColumn);
    zone.x2 = toPixels(rect.right - imageRect.left, imageRect.Width(), columns, lastColumn);
    if (record.hasRows) {
        const auto lastRow = static_cast<float>(record.height - 1);
        zone.y1 = toPixels(rect.top - imageRect.top, imageRect.Height(), record.height, lastRow);
        zone.y2 = toPixels(rect.bottom - imageRect.top, imageRect.Height(), record.height, lastRow);
    } else {
        zone.y1 = 0;
        zone.y2 = 1;
    }
}

std::optional<Point> ThermoImageRenderer::PixelAt(QPoint point) const
{
    if (!imageRect.Contains({point.x(), point.y()}) || frame.pixels.empty())
        return std::nullopt;
    return Point{(point.x() - imageRect.left) * record.width / imageRect.Width(),
                 record.hasRows ? (point.y() - imageRect.top) * record.height / imageRect.Height() : 0};
}

void ThermoImageRenderer::DrawZones(QPainter& painter) const
{
    constexpr int SpotStroke = 5;
    const int extension = std::max(TruncateToInt(zoom) - 1, 0);
    const auto stroke = [&](const QColor& ground, const auto& draw) {
        painter.setPen(ground);
        draw();
        painter.setPen(QPen(Qt::black, 1, Qt::DotLine));
        draw();
    };
    const PainterState state(painter);
    painter.setBrush(Qt::NoBrush);
    for (int number = 1; const ZoneInfo& zone : record.zones) {
        const int label = number++;
        const bool ignored = zone.computation == ZoneComputation::Ignore;
        const bool isBeside =
            zone.x1 >= static_cast<float>(record.width) || zone.y1 >= static_cast<float>(record.height);
        if (isBeside || (ignored && record.viewKind != ThermalViewKind::Device))
            continue;
        Rect rect = ZoneScreenRect(zone);
        const QPoint spot(rect.left, rect.top);
        rect.right += extension;
        rect.bottom += extension;
        stroke(ignored ? Qt::red : Qt::white, [&] {
            if (zone.kind == ZoneKind::Rectangle)
                DrawRectOutline(painter, rect.left, rect.top, rect.right, rect.bottom);
            else if (zone.kind == ZoneKind::Line)
                painter.drawLine(ZoneScreenLine(zone));
            else
                painter.drawLine(spot - QPoint(SpotStroke, SpotStroke), spot + QPoint(SpotStroke, SpotStroke));
        });
        const QString text = QString::number(label);
        painter.fillRect(QRect(QPoint(rect.left + 1, rect.top + 1), GetTextExtentSize(painter, text)), Qt::white);
        painter.setPen(ignored ? Qt::red : Qt::black);
        TextOutString(painter, rect.left + 1, rect.top + 1, text);
    }
}

void ThermoImageRenderer::DrawAlarmFrames(QPainter& painter)
{
    constexpr int Darker = -96;
    QRegion ignored;
    for (const ZoneInfo& zone : record.zones) {
        if (zone.computation == ZoneComputation::Ignore)
            ignored += ToQRect(ZoneScreenRect(zone)).adjusted(0, 0, 1, 1);
    }
    const bool oddSecond = std::fmod(std::floor(GetLocalTimeSeconds()), 2) != 0;
    for (const ZoneInfo& zone : record.zones) {
        if (!zone.alarmActive)
            continue;
        showsAlarmFrames = true;
        const Color color = oddSecond ? AdjustColor(zone.alarmColor, Darker, Darker, Darker) : zone.alarmColor;
        for (const QRect& part : FrameOf(QRegion(ToQRect(ZoneScreenRect(zone))) - ignored))
            painter.fillRect(part, ToQColor(color));
    }
}

void ThermoImageRenderer::DrawIsotherms(QPainter& painter, ThermalOutput output) const
{
    constexpr int FontHeight = 14, FontPoints = 10, Rotation = 5, RoomInCharacters = 4;
    if (frame.isotherms.empty())
        return;
    const PainterState state(painter);
    painter.setClipRect(ToQRect(imageRect), Qt::IntersectClip);
    painter.setPen(Qt::black);
    painter.setFont(output == ThermalOutput::Page
                        ? MakeFont("Tahoma", PageDotsPerInch * FontPoints / PointsPerInch, BoldWeight)
                        : LabelFont(output, FontHeight, FontPoints));
    const CharCell cell = GetCharCellSize(painter);
    const double scale = double(imageRect.Width()) / record.width;
    int counter = 0; // spreads the labels of neighbouring lines
    for (const IsoInfo& line : frame.isotherms) {
        const QString text = FormatFloatAutoDecimals(line.level);
        const auto writeLabel = [&](QPoint at) {
            if (at.x() >= imageRect.right - RoomInCharacters * cell.width || at.y() >= imageRect.bottom - cell.height)
                return;
            TextOutString(painter, at.x() + TruncateToInt((scale - 1) * cell.width), at.y(), text);
        };
        const auto covers = [&](const std::optional<QPoint>& label, QPoint at) {
            return label && std::abs(label->x() - at.x()) < RoomInCharacters * cell.width &&
                   std::abs(label->y() - at.y()) < cell.height;
        };
        QPolygon points;
        std::optional<QPoint> label;
        for (int index = 0; index < std::ssize(line.points); ++index) {
            const Point& pixel = line.points[static_cast<std::size_t>(index)];
            points += QPoint(imageRect.left + 1 + TruncateToInt(pixel.x * scale),
                             imageRect.top + TruncateToInt(pixel.y * scale));
            if (pixel.y == 0)
                counter = counter == Rotation ? 0 : counter + 1;
            const bool isLast = index + 1 == std::ssize(line.points);
            if (!label && index >= counter && !(isLast && line.openLine)) {
                label = points.back();
                writeLabel(*label);
            } else if (isLast && !line.openLine && !covers(label, points.back())) {
                writeLabel(points.back());
            }
        }
        if (!line.openLine && !points.isEmpty())
            points += points.front();
        painter.drawPolyline(points);
    }
}

void ThermoImageRenderer::DrawOverlayTexts(QPainter& painter, const Rect& area) const
{
    if (!overlayTexts)
        return;
    painter.setPen(Qt::black);
    for (const TVDrawCmdItemInfo& item : overlayTexts->items)
        TextOutString(painter, item.x + (item.x < 0 ? area.right : area.left),
                      item.y + (item.y < 0 ? area.bottom : area.top), item.text);
}
