#pragma once

#include "common/time/calendar.h"
#include "toolkit/dialogs/x_dialog.h"

/// Lets the user edit a time range. `start` and `end` change only when the result is true.
bool RunTimeDialog(TimeValue& start, TimeValue& end, const TimeDialogOptions& options = {});

enum class CalendarUnit {
    Day,
    Week,
    Month
};

/// The day, week (by the user's first weekday) or month that holds `moment`, up to its last second or the one after.
TimeRange GetCalendarRange(TimeValue moment, CalendarUnit unit, bool exclusiveEnd);

/// Date and time of day of a start and an end, with buttons for whole days, weeks and months.
class TimeDialog : public XDialog {
public:
    static constexpr int QuickRangeResult = 100;

    TimeDialog(TimeRange initial, const TimeDialogOptions& options, QWidget* parent = nullptr);

    /// The result, after IdOk or QuickRangeResult.
    TimeRange range;

protected:
    bool OnValidate() override;

private:
    struct Point {
        TimeFields fields;
        int milliseconds = 0;
    };
    struct PointControls;

    void AddPoint(Point& point, const PointControls& controls);
    void AddQuickButtons();
    void ChooseRange(TimeValue moment, CalendarUnit unit);
    bool TakeRange(TimeValue start, TimeValue end);
    TimeBase Base() const;

    TimeDialogOptions m_options;
    Point m_start;
    Point m_end;
    /// With whole seconds the end keeps the fraction it came with.
    double m_endFraction = 0;
};

/// A start and an end as plain numbers of seconds.
class TimeDialog2 : public XDialog {
public:
    static constexpr int IdStart = 2507;
    static constexpr int IdEnd = 2509;

    explicit TimeDialog2(QWidget* parent = nullptr) : TimeDialog2("Time input", "s", parent) {}

    double startValue = 0;
    double endValue = 0;

protected:
    TimeDialog2(const UiText& title, const UiText& unit, QWidget* parent);
};

/// The same in hours.
class TimeDialog3 : public TimeDialog2 {
public:
    explicit TimeDialog3(QWidget* parent = nullptr) : TimeDialog2("X zoom", "h", parent) {}
};
