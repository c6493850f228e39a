#include "toolkit/paint/chart/axis_painters.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/time/locale_settings.h"
#include "common/time/time_text.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/primitives.h"

#include <algorithm>
#include <bit>

namespace {

constexpr std::size_t MaxGridColumns = 1999;
constexpr double NarrowestDivision = 5;
constexpr int LabelGap = 5;
constexpr int DayLabelGap = 10;
constexpr double Thousand = 1000;

int RoundUp(double pixel)
{
    return TruncateToInt(std::ceil(pixel - Tolerance));
}

/// How many divisions one label needs.
int DivisionsFor(double spacing, double pixelsPerDivision)
{
    return std::max(RoundUp(spacing / pixelsPerDivision), 1);
}

bool HasFraction(double value)
{
    return !IsNearlyEqual(value, std::round(value));
}

/// The numbers of a linear axis, with whole thousands taken out.
struct LinearLabels {
    double origin = 0;
    double step = 1;
    double largest = 0;
    int exponent = 0;
    int decimals = 0;

    explicit LinearLabels(const XCross& chart) : origin(chart.x.minimum), step(chart.xScale.step)
    {
        largest = std::max(std::abs(chart.x.minimum), std::abs(chart.x.maximum));
        for (; step >= Thousand && std::isfinite(step); exponent += 3) {
            step /= Thousand;
            origin /= Thousand;
            largest /= Thousand;
        }
        if (chart.x.labelOrigin)
            origin = *chart.x.labelOrigin;
        const bool whole = chart.x.mode.Has(XAxisMode::CenteredCategory) || chart.flags.Has(ChartFlag::WholeXLabels);
        if (!whole && (HasFraction(step) || HasFraction(origin)))
            decimals = std::max(-DecimalExponent(step * (1 + Tolerance)), 1);
    }

    QString Text(double value) const
    {
        return Format("%.*f", decimals, SnapToZero(decimals == 0 ? std::trunc(SnapUpToInteger(value)) : value));
    }
};

class XAxisPainter {
public:
    XAxisPainter(QPainter& painter, XCross& chart)
        : m_painter(painter), m_chart(chart), m_layout(chart.layout), m_x(chart.x),
          m_labelTop(m_layout.plotBottom + m_layout.labelOffset), m_secondLineTop(m_labelTop + m_layout.label.height),
          m_pixelsPerDivision(double(m_layout.plotWidth) / m_x.divisions),
          m_labelled(!chart.flags.Has(ChartFlag::NoXLabels)), m_relative(m_x.mode.Has(XAxisMode::RelativeTime))
    {
    }

    void Draw(bool clearLabelStrip)
    {
        const Rect& outer = m_chart.outerRect;
        m_layout.plotRect.right = m_layout.plotLeft + m_layout.plotWidth + m_layout.extraDivisionWidth;
        if (clearLabelStrip && m_labelTop < outer.bottom)
            FillRectColor(m_painter, {outer.left, m_labelTop, outer.right, outer.bottom}, m_chart.backgroundColor);
        m_painter.setPen(ToQColor(m_chart.PrintColor(m_chart.axisColor)));
        DrawAxisLine(m_layout.plotRect.right);

        m_layout.xGridPositions.clear();
        if (m_pixelsPerDivision <= 0 || (m_pixelsPerDivision <= NarrowestDivision && m_x.tickEvery <= 1))
            return;
        const AxisTimeUnit unit = m_chart.xScale.timeUnit;
        if (!m_x.mode.Has(XAxisMode::Time) || m_x.mode.Has(XAxisMode::Hours)) {
            DrawLinear();
        } else {
            unit == AxisTimeUnit::SeveralDays || unit == AxisTimeUnit::TenDaysOrMore ? DrawCalendar() : DrawClock();
            DrawEndTimes();
        }
        if (!m_layout.xGridPositions.empty())
            DrawAxisLine(m_layout.xGridPositions.back());
    }

private:
    void DrawAxisLine(int right)
    {
        DrawLine(m_painter, m_layout.plotLeft, m_layout.plotBottom, right, m_layout.plotBottom);
    }

    void AddDivision(int pixel, bool withTick = true)
    {
        if (m_layout.xGridPositions.size() < MaxGridColumns)
            m_layout.xGridPositions.push_back(pixel);
        if (withTick && m_labelled)
            DrawLine(m_painter, pixel, m_layout.plotBottom, pixel, m_layout.plotBottom + m_layout.title.height / 2);
    }

    int LinearLabelShift(double step) const
    {
        const int halfDivision = TruncateToInt(m_pixelsPerDivision / 2);
        if (m_chart.flags.Has(ChartFlag::ExtraDivision))
            return halfDivision;
        if (m_x.mode.Has(XAxisMode::CenteredCategory))
            return step <= 1 ? halfDivision : m_layout.title.width;
        return 0;
    }

    void DrawLinear()
    {
        const bool centered = m_x.mode.Has(XAxisMode::CenteredCategory);
        if (centered && m_chart.xScale.step > 0)
            m_pixelsPerDivision = m_chart.xScale.step / m_chart.xScale.unitsPerPixel;
        const LinearLabels labels(m_chart);
        const int spacing = GetTextWidth(m_painter, labels.Text(labels.origin < 0 ? -labels.largest : labels.largest));
        const int tickEvery = std::max(m_x.tickEvery, 1);
        const int interval = tickEvery > 1 ? tickEvery : DivisionsFor(spacing + LabelGap, m_pixelsPerDivision);
        const int skip = std::bit_ceil<unsigned>(DivisionsFor(spacing + LabelGap, interval * m_pixelsPerDivision));
        const int shift = LinearLabelShift(labels.step);
        const int lastLabel = centered ? m_x.divisions - 1 : m_x.divisions;
        const int lastDivision = m_x.divisions + m_chart.flags.Has(ChartFlag::ExtraDivision);

        for (int division = 0; division <= lastDivision; ++division) {
            const int pixel = RoundUp(m_layout.plotLeft + division * m_pixelsPerDivision);
            AddDivision(pixel, division % tickEvery == 0);
            if (!m_labelled || division > lastLabel || division % interval != 0 || division / interval % skip != 0)
                continue;
            if (m_chart.flags.Has(ChartFlag::CategoryLabels)) {
                const int center = pixel + TruncateToInt(tickEvery * m_pixelsPerDivision / 2);
                TextOutCentered(m_painter, center, m_labelTop, m_x.categoryLabels.value(division / tickEvery));
            } else {
                TextOutCentered(m_painter, pixel + shift, m_labelTop,
                                labels.Text(labels.origin + division * labels.step));
            }
        }
        if (m_labelled)
            DrawLinearCaptions(labels.exponent);
    }

    void DrawLinearCaptions(int exponent)
    {
        QString caption = exponent > 1 ? Format("E+%d ", exponent) : QString();
        if (m_x.mode.Has(XAxisMode::Hours))
            caption += "[h]";
        TextOutRightAligned(m_painter, m_chart.outerRect.right, m_labelTop + m_layout.title.height, caption);
        TextOutString(m_painter, m_layout.plotLeft, m_secondLineTop, m_x.titles[m_x.titleIndex == 0 ? 0 : 1]);
    }

    int TimeLeft(int center, int width) const { return std::max(center - width / 2, m_chart.timesFrom); }

    TimeValue ToTime(double value) const { return value * m_chart.xScale.timePower * m_x.timeFactor; }

    /// Rounds to the given part of a second, lest a division a hair before the full second lose it.
    TimeFields Split(TimeValue time, double resolution = 1e-6) const
    {
        const double whole = std::floor(time + resolution / 2);
        TimeFields fields = SplitTimeValue(whole, m_relative ? TimeBase::ZeroBased : TimeBase::Calendar);
        fields.fraction = std::max(time - whole, 0.0);
        return fields;
    }

    QString DateText(const TimeFields& fields) const
    {
        return FormatTimeFields(fields, TimeLayout::Date, m_relative ? MonthStyle::Number : MonthStyle::Configured);
    }

    QString DateWithoutYear(const TimeFields& fields) const
    {
        constexpr int YearAndSeparator = 5;
        const QString date = DateText(fields);
        return TheLocaleSettings().dateOrder == DateOrder::YearMonthDay ? date.mid(YearAndSeparator)
                                                                        : date.chopped(YearAndSeparator);
    }

    static QString ClockText(const TimeFields& fields) { return FormatTimeFields(fields, TimeLayout::Time).mid(1); }

    static QString MillisecondsText(double fraction)
    {
        QString text = Format(".%03.0f", fraction * Thousand);
        while (text.size() > 2 && text.endsWith(u'0'))
            text.chop(1);
        return text;
    }

    QString ClockLabel(TimeValue time) const
    {
        constexpr int HoursAndMinutes = 5;
        const TimeFields fields = Split(time);
        switch (m_chart.xScale.timeUnit) {
        case AxisTimeUnit::Hours:
        case AxisTimeUnit::UnroundedMinutes:
            return ClockText(fields).left(HoursAndMinutes);
        case AxisTimeUnit::Days:
            return Format("%d.%s", fields.day,
                          m_relative ? QString::number(fields.month) : GetMonthText(fields.month, MonthStyle::Name));
        case AxisTimeUnit::BelowTenSeconds: {
            const TimeFields rounded = Split(time, 1 / Thousand);
            return ClockText(rounded) + MillisecondsText(rounded.fraction);
        }
        case AxisTimeUnit::BelowTenthStep:
            return Format("%lf", fields.fraction);
        default:
            return ClockText(fields);
        }
    }

    int ClockLabelCharacters() const
    {
        switch (m_chart.xScale.timeUnit) {
        case AxisTimeUnit::Hours:
        case AxisTimeUnit::UnroundedMinutes:
            return 5;
        case AxisTimeUnit::Days:
            return 6;
        case AxisTimeUnit::BelowTenSeconds:
            return 13;
        default:
            return 9;
        }
    }

    /// Every division, every second one, the middle and the ends, or only the ends.
    int ClockLabelInterval() const
    {
        const int needed = DivisionsFor((ClockLabelCharacters() + 0.5) * m_layout.label.width, m_pixelsPerDivision);
        if (needed > 5)
            return m_x.divisions;
        return needed > 2 ? std::max(m_x.divisions / 2, needed) : needed;
    }

    void DrawClock()
    {
        const int interval = ClockLabelInterval();
        const AxisTimeUnit unit = m_chart.xScale.scaledTimeUnit;
        const bool withDates = unit == AxisTimeUnit::Hours ||
                               (unit != AxisTimeUnit::SecondsAndMinutes && !m_x.mode.Has(XAxisMode::RoundedRange));
        for (int division = 0; division <= m_x.divisions; ++division) {
            const double pixel = m_layout.plotLeft + division * m_pixelsPerDivision;
            AddDivision(RoundUp(pixel));
            if (!m_labelled || division % interval != 0)
                continue;
            const TimeValue time = ToTime(m_x.minimum + division * m_chart.xScale.step);
            const QString label = ClockLabel(time);
            const int width = GetTextWidth(m_painter, label);
            const int left = std::min(TimeLeft(TruncateToInt(pixel), width), m_chart.outerRect.right - width);
            TextOutString(m_painter, left, m_labelTop, label);
            if (!m_firstLabelLeft)
                m_firstLabelLeft = left;
            if (withDates && division > interval && division < m_x.divisions - interval)
                TextOutCentered(m_painter, TruncateToInt(pixel), m_secondLineTop, DateWithoutYear(Split(time)));
        }
    }

    QString DayLabel(const TimeFields& fields, bool monthsOnly) const
    {
        if (m_relative)
            return Format("%d.%d", fields.day, fields.month);
        return (monthsOnly ? QString() : Format("%02d.", fields.day)) + GetMonthText(fields.month, MonthStyle::Name);
    }

    void DrawCalendar()
    {
        const bool monthsOnly = m_chart.xScale.timeUnit == AxisTimeUnit::TenDaysOrMore;
        const int stepInDays = std::max(TruncateToInt(m_chart.xScale.step / SecondsPerDay), 1);
        const TimeValue end = std::min(m_x.maximum, TimeValueLimit - 1);
        std::optional<int> previousRight;
        m_x.divisions = 0;
        for (TimeValue time = std::trunc(std::max(m_x.minimum, 0.0)); time <= end; time += SecondsPerDay) {
            const int day = SplitTimeValue(time).day;
            if (time != std::trunc(end) && (monthsOnly ? day != 1 : day % stepInDays != 0))
                continue;
            const int pixel = TruncateToInt(m_chart.XToPixel(time));
            AddDivision(pixel);
            ++m_x.divisions;
            const QString label = DayLabel(Split(time), monthsOnly);
            const int width = GetTextWidth(m_painter, label);
            const int left = TimeLeft(pixel, width);
            if (m_labelled && (!previousRight || left > *previousRight + DayLabelGap)) {
                TextOutString(m_painter, left, m_labelTop, label);
                previousRight = left + width;
            }
        }
        m_x.divisions = std::max(m_x.divisions, 1);
    }

    void DrawEndTimes()
    {
        if (!m_labelled)
            return;
        const double resolution = m_x.roundEndTimes ? 1 : 1e-6;
        const auto date = [&](double value) {
            const TimeFields fields = Split(ToTime(value), resolution);
            return m_relative ? DateWithoutYear(fields) : DateText(fields);
        };
        // Labels that are only fractions of a second need the time of day beside them.
        const bool fractions = m_chart.xScale.timeUnit == AxisTimeUnit::BelowTenthStep;
        const QString start = fractions ? ClockText(Split(ToTime(m_x.minimum))) : date(m_x.minimum);
        const int left = m_firstLabelLeft.value_or(TimeLeft(m_layout.plotLeft, GetTextWidth(m_painter, start)));
        TextOutString(m_painter, left, m_secondLineTop, start);
        TextOutRightAligned(m_painter, m_chart.outerRect.right, m_secondLineTop,
                            date(fractions ? m_x.minimum : m_x.maximum));
    }

    QPainter& m_painter;
    XCross& m_chart;
    ChartLayout& m_layout;
    ChartXAxis& m_x;
    const int m_labelTop;
    const int m_secondLineTop;
    double m_pixelsPerDivision;
    const bool m_labelled;
    const bool m_relative;
    std::optional<int> m_firstLabelLeft;
};

} // namespace

void DrawXAxis(QPainter& painter, XCross& chart, bool clearLabelStrip)
{
    XAxisPainter(painter, chart).Draw(clearLabelStrip);
}
