#include "toolkit/paint/gauges/bar_gauge.h"

#include "common/numbers/numeric.h"
#include "common/numbers/value_format.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

#include <QHash>

#include <algorithm>
#include <optional>

namespace {

constexpr int NarrowestScale = 40;
constexpr int WidestScale = 65;
constexpr int MarkColumn = 25;
constexpr int BareColumn = 5;
constexpr int LowestWithScale = 80;
constexpr int LowestWithRows = 70;
constexpr int LargestRowFont = 20;
constexpr int LargestScaleFont = 22;
constexpr double WidestAspect = 1.2;
constexpr double FullRow = 0.95;
constexpr double LongValueShrink = 1.15;
constexpr int BackgroundLight = 30;
constexpr int BarLight = 45;

/// Kept, since looking for a font takes longer than writing a gauge's name.
QFont GaugeFont(int height)
{
    thread_local QHash<int, QFont> fonts;
    const auto known = fonts.constFind(height);
    return known != fonts.cend() ? *known : *fonts.insert(height, MakeFont("Tahoma", height));
}

Color Lightened(Color color, int amount)
{
    return AdjustColor(color, amount, amount, amount);
}

/// Lays one gauge out, then draws it.
class GaugePainter {
public:
    GaugePainter(QPainter& painter, const BarGauge& gauge, Point offset, float zoom)
        : m_painter(painter), m_gauge(gauge), m_zoom(zoom), m_logarithmic(gauge.flags.Has(BarGaugeFlag::Logarithmic))
    {
        const int left = Zoomed(gauge.rect.left) + offset.x;
        const int top = Zoomed(gauge.rect.top) + offset.y;
        m_outer = {left, top, left + Zoomed(gauge.rect.Width()), top + Zoomed(gauge.rect.Height())};
        m_inner = {m_outer.left + 3, m_outer.top + 2, m_outer.right - 2, m_outer.bottom - 3};
        ChooseColumns();
        ChooseFonts();
        PlaceRowsAndWell();
    }

    const Rect& Well() const { return m_well; }

    void Draw(Flags<BarGaugePart> parts)
    {
        const bool fixed = parts.Has(BarGaugePart::Fixed);
        const bool live = parts.Has(BarGaugePart::Live);
        if (fixed && !m_gauge.flags.Has(BarGaugeFlag::NoBackground)) {
            const Color top = m_gauge.backgroundColor;
            FillGradientRect(m_painter, m_outer, top, Lightened(top, BackgroundLight), Qt::Vertical);
        }
        if (fixed && !m_gauge.flags.Has(BarGaugeFlag::NoFrame))
            Draw3DFrame(m_painter, m_inner, Relief::Raised);
        m_painter.setPen(Qt::black);
        DrawRows(fixed, live);
        if (fixed)
            Draw3DFrame(m_painter, m_well, Relief::Sunken);
        const bool hasRange = m_gauge.scaleMax != m_gauge.scaleMin;
        if (live && hasRange && m_gauge.status == 0)
            DrawBar();
        m_painter.setFont(GaugeFont(m_scaleFontHeight));
        if (fixed && m_showScale)
            DrawScale();
        if (live && hasRange && !m_gauge.flags.Has(BarGaugeFlag::NoMarks))
            std::ranges::for_each(m_gauge.marks, [this](const BarGaugeMark& mark) { DrawMark(mark); });
    }

private:
    int Zoomed(double length) const { return TruncateToInt(length * m_zoom); }

    void ChooseColumns()
    {
        m_scaleWidth = std::clamp(m_gauge.rect.Width() / 4, NarrowestScale, WidestScale);
        m_showScale = m_showMarkTexts = m_outer.Height() >= LowestWithScale;
        m_showRows = m_outer.Height() >= LowestWithRows;
        const auto fits = [this] {
            m_scaleColumn = Zoomed(m_showScale ? m_scaleWidth : BareColumn);
            m_markColumn = Zoomed(m_showMarkTexts ? MarkColumn : BareColumn);
            return m_inner.Width() >= m_scaleColumn + m_markColumn;
        };
        if (!fits())
            m_showMarkTexts = false;
        if (!fits())
            m_showScale = false;
        if (!fits()) {
            m_inner = m_outer;
            m_scaleColumn = m_markColumn = 0;
            m_showRows = false;
        }
    }

    /// Sizes come from the gauge before zooming, so that a zoomed gauge is the same picture, larger.
    void ChooseFonts()
    {
        const Rect& rect = m_gauge.rect;
        int basis = std::min(rect.Width(), TruncateToInt(std::max(rect.Height(), 1) * WidestAspect));
        if (m_outer.Height() < LowestWithScale)
            basis = std::min(basis, LowestWithRows);
        m_rowFontHeight = -std::max(Zoomed(std::min(basis / 8, LargestRowFont)), 1);
        m_scaleFontHeight = std::max(Zoomed(std::min(m_scaleWidth * 2 / 5, LargestScaleFont)), 1);
    }

    int RowFontHeight(int givenSize) const { return givenSize > 0 ? -std::max(Zoomed(givenSize), 1) : m_rowFontHeight; }
    int RowHeight(int givenSize) const
    {
        return GetCharCellSize(m_painter, GaugeFont(RowFontHeight(givenSize))).height;
    }

    void PlaceRowsAndWell()
    {
        const int margin = Zoomed(3);
        Rect area = m_inner.Inflated(-margin, -margin);
        int top = area.top;
        int bottom = area.bottom;
        if (m_showRows) {
            const int line = RowHeight(0);
            area = {area.left + margin, area.top, area.right - margin, area.bottom - margin};
            bottom = area.bottom;
            if (!m_gauge.flags.Has(BarGaugeFlag::NoValue)) {
                m_valueRow = {area.left, area.bottom - RowHeight(m_gauge.valueFontSize), area.right, area.bottom};
                bottom = m_valueRow->top - Zoomed(5);
            }
            if (!m_gauge.flags.Has(BarGaugeFlag::NoName)) {
                m_nameRow = {area.left, area.top, area.right, area.top + RowHeight(m_gauge.nameFontSize)};
                top = m_nameRow->bottom + Zoomed(5);
            }
            top += line / 2 + line / 4;
            bottom -= line / 2 + line / 4;
        }
        m_well = {m_outer.left + m_scaleColumn, std::min(top, bottom), m_outer.right - m_markColumn,
                  std::max(top, bottom)};
    }

    void DrawRows(bool fixed, bool live)
    {
        if (fixed && m_nameRow) {
            m_painter.setFont(GaugeFont(RowFontHeight(m_gauge.nameFontSize)));
            Draw3DFrame(m_painter, *m_nameRow, Relief::Sunken);
            const bool fits = GetTextWidth(m_painter, m_gauge.name) < m_nameRow->Width();
            TextOutClipped(m_painter, *m_nameRow, m_gauge.name, fits ? Qt::AlignHCenter : Qt::AlignLeft);
        }
        if (fixed && m_valueRow)
            Draw3DFrame(m_painter, *m_valueRow, Relief::Sunken);
        if (live && m_valueRow) {
            const int height = RowFontHeight(m_gauge.valueFontSize);
            m_painter.setFont(GaugeFont(height));
            if (GetTextWidth(m_painter, m_gauge.valueText) >= FullRow * m_valueRow->Width())
                m_painter.setFont(GaugeFont(std::min(TruncateToInt(height / LongValueShrink), -1)));
            TextOutClipped(m_painter, m_valueRow->Inflated(-1, 0), m_gauge.valueText,
                           Qt::AlignRight | Qt::AlignVCenter);
        }
    }

    double YOf(double level) const
    {
        return m_well.bottom - m_well.Height() * (level - m_gauge.scaleMin) / (m_gauge.scaleMax - m_gauge.scaleMin);
    }

    int YInWell(double level) const
    {
        return std::max(std::min(TruncateToInt(YOf(level)), m_well.bottom), m_well.top + 1);
    }

    void DrawBar()
    {
        // A logarithmic scale has no place for what is not above 0.
        const double level = m_logarithmic ? std::log10(std::max(m_gauge.value, 0.0f)) : m_gauge.value;
        const bool fromZero = m_gauge.flags.Has(BarGaugeFlag::FromZero) && !std::isinf(level);
        // From 0 on, a bar reaches down to the end of the scale for a value below it.
        if (std::isnan(level) || (!fromZero && !(YOf(level) <= m_well.bottom)))
            return;
        const int end = YInWell(level);
        const int start = fromZero ? YInWell(0) : m_well.bottom;
        FillGradientRect(m_painter, {m_well.left + 1, std::min(start, end), m_well.right, std::max(start, end)},
                         m_gauge.barColor, Lightened(m_gauge.barColor, BarLight), Qt::Horizontal);
    }

    QString ScaleLabel(int tick, int ticks) const
    {
        const double step = (double(m_gauge.scaleMax) - m_gauge.scaleMin) / ticks;
        const int decimals = std::max(1 - DecimalExponent(step), 4);
        return FormatMeasurementValueString(m_gauge.scaleMin + tick * step, decimals + 3, decimals,
                                            ValueFormat::Compact)
            .trimmed();
    }

    /// Long numbers get a smaller font, so that none runs into the bar.
    void ChooseScaleFont(int ticks)
    {
        int widest = 0;
        for (int tick = 0; tick <= ticks; ++tick)
            widest = std::max(widest, GetTextWidth(m_painter, ScaleLabel(tick, ticks)));
        widest += m_logarithmic ? GetTextWidth(m_painter, "10") : 0;
        const int room = m_well.left - Zoomed(5) - m_inner.left - 1;
        if (widest > room)
            m_painter.setFont(GaugeFont(std::max(m_scaleFontHeight * room / widest, 1)));
    }

    void DrawScale()
    {
        const PainterState state(m_painter); // The marks keep their font.
        const int ticks = std::max(m_gauge.tickCount, 1);
        ChooseScaleFont(ticks);
        const int line = GetTextHeight(m_painter);
        const int linesThatFit = m_well.Height() / line;
        if (linesThatFit == 0)
            return;
        for (int tick = 0; tick <= ticks; tick += linesThatFit > 2 ? 1 : ticks) {
            const int y = TruncateToInt(m_well.bottom - double(tick) * m_well.Height() / ticks);
            DrawLine(m_painter, m_well.left - 1, y, m_well.left - Zoomed(4), y);
            // Labels that would run into each other give way to those of the two ends.
            if (linesThatFit < ticks - 1 && tick != 0 && tick != ticks)
                continue;
            const QString label = ScaleLabel(tick, ticks);
            const int baseWidth = m_logarithmic ? GetTextWidth(m_painter, "10") : 0;
            const int left =
                std::max(m_inner.left + 1, m_well.left - Zoomed(5) - GetTextWidth(m_painter, label) - baseWidth);
            if (m_logarithmic)
                TextOutString(m_painter, left, y - line / 2, "10");
            TextOutString(m_painter, left + baseWidth, y - (m_logarithmic ? line : line / 2), label);
        }
    }

    void DrawMark(const BarGaugeMark& mark)
    {
        if (!mark.enabled || (m_logarithmic && mark.level <= 0))
            return;
        const float level = m_logarithmic ? std::log10(mark.level) : mark.level;
        if (!(level >= m_gauge.scaleMin && level <= m_gauge.scaleMax))
            return;
        const int y = TruncateToInt(YOf(level));
        int right = m_outer.right - Zoomed(2);
        if (m_showMarkTexts) {
            const CharCell cell = GetCharCellSize(m_painter);
            m_painter.setPen(ToQColor(mark.color));
            TextOutString(m_painter, m_well.right + 1, y - cell.height, mark.text);
            right = m_well.right + 2 * cell.width;
        }
        FillRectColor(m_painter, {m_well.left + 1, y, right + 1, y + 2}, mark.color);
    }

    QPainter& m_painter;
    const BarGauge& m_gauge;
    const float m_zoom;
    const bool m_logarithmic;
    Rect m_outer;
    Rect m_inner;
    Rect m_well;
    std::optional<Rect> m_nameRow;
    std::optional<Rect> m_valueRow;
    int m_scaleWidth = 0;
    int m_scaleColumn = 0;
    int m_markColumn = 0;
    int m_rowFontHeight = 0;
    int m_scaleFontHeight = 0;
    bool m_showScale = true;
    bool m_showMarkTexts = true;
    bool m_showRows = true;
};

} // namespace

void BarGauge::Draw(QPainter& painter, int offsetX, int offsetY, float zoom, Flags<BarGaugePart> parts) const
{
    const PainterState state(painter);
    GaugePainter(painter, *this, {offsetX, offsetY}, zoom).Draw(parts);
}

BarGauge BarGauge::FixedPart() const
{
    const BarGauge none;
    BarGauge fixed = *this;
    fixed.value = none.value;
    fixed.status = none.status;
    fixed.barColor = none.barColor;
    fixed.valueText = none.valueText;
    fixed.marks = none.marks;
    return fixed;
}

Rect BarGauge::WellRect(QPainter& painter, float zoom) const
{
    return GaugePainter(painter, *this, {}, zoom).Well();
}
