#include "toolkit/dialogs/time_dialog.h"

#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "toolkit/dialogs/texts.h"

namespace {

constexpr int MillisecondsPerSecond = 1000;
constexpr int SecondsPerWeek = DaysPerWeek * SecondsPerDay;
constexpr int FirstYear = 1970;
constexpr int LastYear = 2100;
constexpr int LongestDurationInYears = 100;
constexpr double LargestPlainValue = 1'000'000'000;
constexpr int PlainValueCharacters = 14;

struct QuickButton {
    int id;
    const char* caption;
    CalendarUnit unit;
};

using enum CalendarUnit;
constexpr QuickButton PresentButtons[] = {{3997, "Today", Day}, {2877, "This week", Week}, {3999, "This month", Month}};
constexpr QuickButton PastButtons[] = {
    {3998, "Yesterday", Day}, {2880, "Last week", Week}, {2740, "Last month", Month}};
constexpr QuickButton TotalButtons[] = {
    {2963, "Total day", Day}, {3891, "Total week", Week}, {3659, "Total month", Month}};

int MillisecondsOf(double fraction)
{
    // A clock value resolves a quarter of a microsecond, so x.100 can lie just below its millisecond.
    constexpr double Tolerance = 1e-3;
    return std::min(static_cast<int>(fraction * MillisecondsPerSecond + Tolerance), MillisecondsPerSecond - 1);
}

Bound<QDate> DateOf(TimeFields& fields)
{
    const auto store = [&fields](const QDate& date) { date.getDate(&fields.year, &fields.month, &fields.day); };
    return {[&fields] { return QDate(fields.year, fields.month, fields.day); }, store};
}

} // namespace

struct TimeDialog::PointControls {
    const char* dateLabel;
    const char* timeLabel;
    int picker, day, month, year, hour, minute, second, millisecond;

    static const PointControls Start;
    static const PointControls End;
};

// clang-format off
const TimeDialog::PointControls TimeDialog::PointControls::Start{
    "Start Date:", "Start Time:", 3893, 2548, 2549, 2551, 2553, 2555, 2557, 2581};
const TimeDialog::PointControls TimeDialog::PointControls::End{
    "End Date:", "End Time:", 3894, 2561, 2565, 2569, 2573, 2575, 2577, 2583};
// clang-format on

bool RunTimeDialog(TimeValue& start, TimeValue& end, const TimeDialogOptions& options)
{
    TimeRange result;
    if (options.type == TimeDialogType::PlainSeconds) {
        TimeDialog2 dialog;
        dialog.endValue = end;
        if (dialog.DoModal() != IdOk)
            return false;
        result = {dialog.startValue, dialog.endValue};
    } else {
        TimeDialog dialog({start, end}, options);
        if (dialog.DoModal() == IdCancel)
            return false;
        result = dialog.range;
    }
    // The start comes last, for a caller that passes one variable twice to edit a single point.
    end = result.last;
    start = result.first;
    return true;
}

TimeRange GetCalendarRange(TimeValue moment, CalendarUnit unit, bool exclusiveEnd)
{
    TimeRange range{TruncateToDay(moment), 0};
    if (unit == Month) {
        range = GetMonthRange(SplitTimeValue(range.first));
    } else if (unit == Week) {
        const int daysIntoWeek =
            (GetWeekdayIndex(moment) - TheLocaleSettings().firstDayOfWeek + DaysPerWeek) % DaysPerWeek;
        range.first -= daysIntoWeek * SecondsPerDay;
        range.last = range.first + SecondsPerWeek - 1;
    } else {
        range.last = range.first + SecondsPerDay - 1;
    }
    if (exclusiveEnd)
        range.last += 1;
    return range;
}

TimeDialog::TimeDialog(TimeRange initial, const TimeDialogOptions& options, QWidget* parent)
    : XDialog("Time input", parent), range(initial),
      m_options(options), m_start{SplitTimeValue(initial.first, Base())}, m_end{SplitTimeValue(initial.last, Base())}
{
    if (options.type == TimeDialogType::Milliseconds) {
        m_start.milliseconds = MillisecondsOf(m_start.fields.fraction);
        m_end.milliseconds = MillisecondsOf(m_end.fields.fraction);
    } else {
        m_endFraction = m_end.fields.fraction;
    }
    m_start.fields.fraction = m_end.fields.fraction = 0;
    if (options.flags.Has(TimeDialogFlag::DateOnly))
        m_start.fields.hour = m_start.fields.minute = m_start.fields.second = 0;

    AddPoint(m_start, PointControls::Start);
    if (options.flags.Has(TimeDialogFlag::SinglePoint))
        return;
    Body().Separator();
    AddPoint(m_end, PointControls::End);
    // Calendar ranges mean nothing as durations.
    if (!options.relative)
        AddQuickButtons();
}

bool TimeDialog::OnValidate()
{
    return TakeRange(MakeTimeValue(m_start.fields, Base()), MakeTimeValue(m_end.fields, Base()));
}

void TimeDialog::AddPoint(Point& point, const PointControls& controls)
{
    TimeFields& fields = point.fields;
    if (m_options.relative) {
        Form date = Body().Row(controls.dateLabel);
        date.Spin(controls.day, {}, fields.day, 0, 30).Unit("days");
        date.Spin(controls.month, {}, fields.month, 0, MonthsPerYear - 1).Unit("months");
        date.Spin(controls.year, {}, fields.year, 0, LongestDurationInYears).Unit("years");
    } else {
        Body()
            .Date(controls.picker, controls.dateLabel, DateOf(fields))
            ->setDateRange({FirstYear, 1, 1}, {LastYear, 12, 31});
    }
    if (m_options.flags.Has(TimeDialogFlag::DateOnly))
        return;
    Form time = Body().Row(controls.timeLabel);
    time.Spin(controls.hour, {}, fields.hour, 0, 23);
    time.Spin(controls.minute, ":", fields.minute, 0, 59);
    time.Spin(controls.second, ":", fields.second, 0, 59);
    time.Number(controls.millisecond, ".", point.milliseconds)
        .Range(0, MillisecondsPerSecond - 1)
        .MaxLength(3)
        .Width(4)
        .Unit("ms")
        .SetEnabled(m_options.type == TimeDialogType::Milliseconds);
}

void TimeDialog::AddQuickButtons()
{
    using Moment = std::function<TimeValue(CalendarUnit)>;
    Body().Separator();
    Form columns = Body().Row();
    const auto addColumn = [&](std::span<const QuickButton> buttons, const Moment& moment) {
        Form column = columns.Column();
        column.Widget().setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
        for (const QuickButton& button : buttons)
            column.Button(button.id, button.caption, [=, this] { ChooseRange(moment(button.unit), button.unit); });
    };
    addColumn(PresentButtons, [](CalendarUnit) { return GetLocalTimeSeconds(); });
    addColumn(PastButtons,
              [](CalendarUnit unit) { return GetCalendarRange(GetLocalTimeSeconds(), unit, false).first - 1; });
    addColumn(TotalButtons, [this](CalendarUnit) {
        TimeFields shown;
        DateOf(shown).set(FindControl<XDateTimeCtrl>(*this, PointControls::Start.picker)->date());
        return MakeTimeValue(shown);
    });
}

void TimeDialog::ChooseRange(TimeValue moment, CalendarUnit unit)
{
    const TimeRange chosen = GetCalendarRange(moment, unit, m_options.flags.Has(TimeDialogFlag::ExclusiveEnd));
    if (TakeRange(chosen.first, chosen.last))
        EndDialog(QuickRangeResult);
}

/// Takes whole seconds and adds the fractions.
bool TimeDialog::TakeRange(TimeValue start, TimeValue end)
{
    start += static_cast<double>(m_start.milliseconds) / MillisecondsPerSecond;
    end += static_cast<double>(m_end.milliseconds) / MillisecondsPerSecond + m_endFraction;
    if (m_options.flags.Has(TimeDialogFlag::RaiseEnd))
        end = std::max(start, end);
    if (start > end && !m_options.flags.Has(TimeDialogFlag::SinglePoint))
        return Refuse(nullptr, text::StartTimeAfterEndTime);
    range = {start, end};
    return true;
}

TimeBase TimeDialog::Base() const
{
    return m_options.relative ? TimeBase::ZeroBased : TimeBase::Calendar;
}

TimeDialog2::TimeDialog2(const UiText& title, const UiText& unit, QWidget* parent) : XDialog(title, parent)
{
    Body()
        .Number(IdStart, "Start time:", startValue)
        .Range(0, LargestPlainValue)
        .Width(PlainValueCharacters)
        .Unit(unit);
    Body().Number(IdEnd, "End time:", endValue).Range(0, LargestPlainValue).Width(PlainValueCharacters).Unit(unit);
}
