#include "toolkit/paint/gauges/analog_meter.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/numbers/value_format.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

#include <QtMath>

#include <algorithm>

namespace {

constexpr float ScaleStart = 135;
constexpr float ScaleSweep = 270;
constexpr float ScaleEnd = ScaleStart + ScaleSweep;
constexpr int Segments = 10;
constexpr float SegmentSweep = ScaleSweep / Segments;
constexpr float SegmentGap = 0.5;
constexpr int SmallestMeter = 80;
constexpr int SmallestWithTicks = 50;
constexpr int LargestCoarseMeter = 150;
constexpr int ValueWidth = 15;
constexpr int SmallestFont = 6;

bool IsLogarithmic(const AnalogMeter& meter)
{
    return meter.flags.Has(AnalogMeterFlag::Logarithmic);
}

float AngleOf(const AnalogMeter& meter, float level)
{
    const float range = meter.maximum - meter.minimum;
    return ScaleStart + (range > 0 ? std::clamp((level - meter.minimum) / range, 0.0f, 1.0f) * ScaleSweep : 0);
}

/// The power of ten, in whole thousands, that the labels of a linear scale leave out.
int ThousandsExponent(const AnalogMeter& meter)
{
    const double largest = std::max(std::abs(meter.minimum), std::abs(meter.maximum));
    return IsLogarithmic(meter) ? 0 : std::max(DecimalExponent(largest), 0) / 3 * 3;
}

QFont MeterFont(int height)
{
    return MakeFont({.height = height, .italic = 1, .faceName = "Verdana"});
}

QRectF Shrunk(const QRectF& rect, double margin)
{
    return rect.adjusted(margin, margin, -margin, -margin);
}

QColor GreyLevel(double level)
{
    const int value = TruncateToInt(level);
    return {value, value, value};
}

class DialPainter {
public:
    DialPainter(QPainter& painter, const AnalogMeter& meter, const QRectF& area)
        : m_painter(painter), m_meter(meter), m_area(area), m_dial(Shrunk(area, 2))
    {
        const int width = TruncateToInt(m_dial.width());
        m_fontHeight = IsLogarithmic(meter) ? std::max(width / 10, 5) : std::max(width / 11, SmallestFont);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setFont(MeterFont(m_fontHeight));
        m_line = GetTextHeight(painter);
        m_circle = Shrunk(m_dial, 0.75 * m_line);
        m_penBase = m_circle.width() / 80 + 6;
    }

    void DrawDial()
    {
        DrawFace();
        DrawArc(Shrunk(m_circle, 0.3 * m_line), {242, 247, 255}, m_penBase - 1, ScaleStart - SegmentGap,
                ScaleSweep + 2 * SegmentGap);
        if (m_circle.width() >= SmallestWithTicks && m_circle.height() >= SmallestWithTicks)
            DrawTicks();
        DrawTrack();
    }

    void DrawReading()
    {
        if (m_meter.status == 0)
            DrawNeedle();
        DrawValueText();
    }

private:
    QPointF PointAt(double degrees, double radius) const
    {
        const double radians = qDegreesToRadians(degrees);
        return m_circle.center() + QPointF(std::cos(radians), std::sin(radians)) * radius;
    }

    void DrawArc(const QRectF& circle, const QColor& color, double width, double start, double sweep)
    {
        constexpr int Sixteenths = -16; // Qt counts counter-clockwise
        m_painter.setPen(QPen(color, width, Qt::SolidLine, Qt::FlatCap));
        m_painter.drawArc(circle, qRound(start * Sixteenths), qRound(sweep * Sixteenths));
    }

    void DrawFace()
    {
        QLinearGradient shade(m_dial.topLeft(), m_dial.topLeft() + QPointF(0, 1.5 * m_dial.height()));
        shade.setColorAt(0, GreyLevel(252));
        shade.setColorAt(1, GreyLevel(235));
        m_painter.setBrush(shade);
        m_painter.setPen(GreyLevel(180));
        m_painter.drawEllipse(m_dial);
        m_painter.setBrush(GreyLevel(250));
        m_painter.setPen(GreyLevel(160));
        m_painter.drawEllipse(Shrunk(m_dial, m_line / 3 + 1));
    }

    struct Ticks {
        int count;
        int labelEvery;
    };

    Ticks ChooseTicks(double minimum, double maximum) const
    {
        if (IsLogarithmic(m_meter)) {
            int decades = std::max(TruncateToInt(maximum - minimum), 1);
            while (decades > 10)
                decades /= 2;
            return {decades, decades <= 6 ? 1 : 5};
        }
        if (m_area.width() <= LargestCoarseMeter || m_area.height() <= LargestCoarseMeter)
            return {10, 2};
        return {50, Format("%g", (minimum + maximum) / 2).size() > 3 ? 10 : 5};
    }

    void DrawTicks()
    {
        const double power = PowerOfTen(ThousandsExponent(m_meter));
        const double minimum = m_meter.minimum / power;
        const double range = m_meter.maximum / power - minimum;
        const Ticks ticks = ChooseTicks(minimum, minimum + range);
        const int decimals = std::max(1 - DecimalExponent(range * ticks.labelEvery / ticks.count), 2);
        const auto labelOf = [&](int tick) {
            return FormatMeasurementValueString(minimum + range * tick / ticks.count, 10, decimals,
                                                ValueFormat::LeftAligned | ValueFormat::Compact);
        };
        int widest = 1;
        for (int tick = 0; tick <= ticks.count; tick += ticks.labelEvery)
            widest = std::max(widest, GetTextWidth(m_painter, labelOf(tick)));
        // Long numbers get a smaller font, so that none runs into the track as long as it can be read.
        if (const int room = 2 * m_line; widest > room)
            m_painter.setFont(MeterFont(std::max(m_fontHeight * room / widest, SmallestFont)));

        const double radius = m_circle.height() / 2;
        for (int tick = 0; tick <= ticks.count; ++tick) {
            const double share = double(tick) / ticks.count;
            const double angle = ScaleStart + share * ScaleSweep;
            const bool major = tick % ticks.labelEvery == 0;
            const double inner = radius + 1 - radius / 10 - (major ? m_line / 4.0 : 0);
            m_painter.setPen(major ? QPen(GreyLevel(50), 2) : QPen(QColor(160, 160, 190)));
            m_painter.drawLine(PointAt(angle, inner), PointAt(angle, radius));
            if (major)
                DrawLabel(PointAt(angle, radius - 1.5 * m_line).toPoint(), labelOf(tick), share);
        }
    }

    void DrawLabel(QPoint at, const QString& label, double share)
    {
        m_painter.setPen(Qt::black);
        if (!IsLogarithmic(m_meter)) {
            TextOutCentered(m_painter, at.x(), at.y() - GetTextHeight(m_painter) / 2, label);
            return;
        }
        const int left = at.x() - TruncateToInt(share * GetTextWidth(m_painter, "10" + label));
        TextOutString(m_painter, left, at.y() - m_line / 2, "10");
        TextOutString(m_painter, left + GetTextWidth(m_painter, "10"), at.y() - m_line, label);
    }

    void DrawTrack()
    {
        DrawArc(m_circle, GreyLevel(180), m_penBase + 6, ScaleStart - SegmentGap, ScaleSweep + 2 * SegmentGap);
        DrawArc(m_circle, GreyLevel(220), m_penBase + 4, ScaleStart, ScaleSweep);
        DrawBandArc({.color = Rgb(235, 255, 235), .startAngle = ScaleStart, .sweep = ScaleSweep});
        for (const auto* bands : {&m_meter.lowerBands, &m_meter.upperBands})
            std::ranges::for_each(*bands, [this](const AnalogMeterAlarmInfo& band) { DrawBandArc(band); });
    }

    /// Colours what the band covers of each segment.
    void DrawBandArc(const AnalogMeterAlarmInfo& band)
    {
        for (int segment = 0; segment < Segments; ++segment) {
            const float edge = ScaleStart + segment * SegmentSweep;
            const float start = std::max(band.startAngle, edge + SegmentGap);
            const float end = std::min(band.startAngle + band.sweep, edge + SegmentSweep - SegmentGap);
            if (end > start)
                DrawArc(m_circle, ToQColor(band.color), m_penBase - 1, start, end - start);
        }
    }

    void DrawNeedle()
    {
        // A logarithmic scale has no place for what is not above 0.
        const float level = IsLogarithmic(m_meter) ? std::log10(m_meter.value) : m_meter.value;
        if (!(level >= m_meter.minimum && level <= m_meter.maximum))
            return;
        const double angle = AngleOf(m_meter, level);
        const QPointF tip = PointAt(angle, m_circle.height() / 2 - m_circle.height() / 15);
        const int halfWidth = std::max(TruncateToInt(m_circle.width() / 50), 3);
        const auto drawSides = [&](double distance, const QPen& shaded, const QPen& lit) {
            m_painter.setPen(shaded);
            m_painter.drawLine(PointAt(angle + 90, distance), tip);
            m_painter.setPen(lit);
            m_painter.drawLine(PointAt(angle - 90, distance), tip);
        };
        for (double distance = 0; distance < halfWidth; distance += 0.5) {
            const double share = distance / halfWidth;
            drawSides(distance, QPen(GreyLevel(100 - 10 * share), 2), QPen(GreyLevel(100 + 50 * share), 2));
        }
        drawSides(halfWidth + 0.5, QPen(Qt::black), QPen(Qt::black));
        DrawHub(halfWidth + 6);
    }

    void DrawHub(int radius)
    {
        m_painter.setPen(Qt::NoPen);
        for (int ring = radius; ring > 3; ring -= 2) {
            const int level = TruncateToInt((radius - ring / 2.0) / radius * 250);
            m_painter.setBrush(ToQColor(AdjustColor(Rgb(level, level, level), 0, 10, 30)));
            m_painter.drawEllipse(m_circle.center(), ring, ring);
        }
    }

    void DrawValueText()
    {
        const QString text = m_meter.ValueText();
        const QRectF strip(QPointF(m_circle.left(), m_circle.bottom() - 1.5 * m_line),
                           QPointF(m_circle.right(), m_dial.bottom() + 2));
        if (GetTextWidth(m_painter, text) > 0.75 * strip.width())
            m_painter.setFont(MeterFont(m_fontHeight / 2));
        m_painter.setPen(Qt::black);
        m_painter.drawText(strip, Qt::AlignHCenter | Qt::AlignTop, text);
    }

    QPainter& m_painter;
    const AnalogMeter& m_meter;
    const QRectF m_area;
    const QRectF m_dial;
    QRectF m_circle; ///< on which the ticks end and the track runs
    int m_fontHeight = 0;
    int m_line = 0;
    double m_penBase = 0;
};

} // namespace

void AnalogMeter::PrepareAlarmBands()
{
    lowerBands.clear();
    upperBands.clear();
    for (AnalogMeterAlarmInfo band : alarmLimits) {
        if (flags.Has(AnalogMeterFlag::NoAlarmBands) || (IsLogarithmic(*this) && band.limit <= 0))
            continue;
        if (IsLogarithmic(*this))
            band.limit = std::log10(band.limit);
        if (band.kind == AnalogMeterAlarmInfo::Kind::Lower && band.limit > minimum)
            lowerBands.push_back(band);
        else if (band.kind == AnalogMeterAlarmInfo::Kind::Upper && band.limit < maximum)
            upperBands.push_back(band);
    }
    std::ranges::stable_sort(lowerBands, std::less{}, &AnalogMeterAlarmInfo::limit);
    std::ranges::stable_sort(upperBands, std::greater{}, &AnalogMeterAlarmInfo::limit);
    ComputeBandAngles();
    m_bandsPrepared = true;
}

void AnalogMeter::ComputeBandAngles()
{
    float lowerEnd = ScaleStart;
    for (AnalogMeterAlarmInfo& band : lowerBands) {
        band.startAngle = std::exchange(lowerEnd, AngleOf(*this, band.limit));
        band.sweep = lowerEnd - band.startAngle;
    }
    float upperStart = ScaleEnd;
    for (AnalogMeterAlarmInfo& band : upperBands) {
        band.startAngle = AngleOf(*this, band.limit);
        band.sweep = std::exchange(upperStart, band.startAngle) - band.startAngle;
    }
    normalArcStart = lowerEnd;
    normalArcSweep = std::max((upperBands.empty() ? ScaleEnd : upperBands.front().startAngle) - lowerEnd, 0.0f);
}

QString AnalogMeter::ValueText() const
{
    const int exponent = ThousandsExponent(*this);
    if (status != 0 || exponent == 0)
        return FormatValueOrStatusString(value, status, ValueWidth, decimals, ValueFormat::LeftAligned) + unitText;
    return Format("%1.*f E%+d", decimals, value / PowerOfTen(exponent), exponent) + unitText;
}

QRectF AnalogMeter::Area(int offsetX, int offsetY, float scale) const
{
    QRectF area(0, 0, std::max(rect.Width(), SmallestMeter) * scale, std::max(rect.Height(), SmallestMeter) * scale);
    area.moveCenter(QRectF(rect.ToQRect()).center() * scale + QPointF(offsetX, offsetY));
    return area;
}

void AnalogMeter::Draw(QPainter& painter, int offsetX, int offsetY, float scale)
{
    DrawDial(painter, Area(offsetX, offsetY, scale));
    DrawReading(painter, Area(offsetX, offsetY, scale));
}

void AnalogMeter::DrawDial(QPainter& painter, const QRectF& area)
{
    if (!m_bandsPrepared)
        PrepareAlarmBands();
    const PainterState state(painter);
    DialPainter(painter, *this, area).DrawDial();
}

void AnalogMeter::DrawReading(QPainter& painter, const QRectF& area) const
{
    const PainterState state(painter);
    DialPainter(painter, *this, area).DrawReading();
}
