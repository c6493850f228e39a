#include "workbench/dialogs/scheduler_dialog.h"

#include "engine/texts.h"
#include "toolkit/forms/form_table.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

struct RowIds {
    int enabled;
    int kind;
    int day;
    int hour;
    int minute;
};

constexpr RowIds FixedPointIds[ScheduleInfo::EntryCount] = {
    {2850, 4118, 4119, 2746, 2742}, {2851, 4122, 4123, 2733, 2740}, {2852, 4126, 4127, 2731, 2738}};

enum : int {
    IdInterval = 2969,
    IdDays = 2963,
    IdHours = 2964,
    IdMinutes = 2965
};

constexpr int MostDays = 31;
constexpr int LongestIntervalDays = 999;
constexpr int LastHour = 23;
constexpr int LastMinute = 59;
constexpr int DayListCharacters = 14;

void FillDayList(QComboBox& list, ScheduleKind kind)
{
    if (kind != ScheduleKind::Weekly && kind != ScheduleKind::Monthly)
        return;
    list.clear();
    list.addItems(kind == ScheduleKind::Weekly ? QStringList(WeekdayChoices()) : NumberTexts(1, MostDays));
}

auto SettingsOf(const ScheduleEntry& entry)
{
    return std::tie(entry.enabled, entry.kind, entry.day, entry.hour, entry.minute);
}

} // namespace

DialogScheduler::DialogScheduler(ScheduleInfo& schedule, QWidget* parent)
    : XDialog("Scheduler event", parent), m_schedule(schedule), m_opened(schedule)
{
    FormTable table(*this, Body().Group("Fix time intevals:"), {"", "Type:", "Day:", "Hour:", "Minute:"});
    for (int index = 0; index < ScheduleInfo::EntryCount; ++index)
        AddFixedPoint(table, index);
    FormTable::AlignColumns({&table});
    AddInterval(Body().Group("Interval from start of data acquisition:").Row());
}

void DialogScheduler::AddFixedPoint(FormTable& table, int index)
{
    ScheduleEntry& entry = m_schedule.entries[index];
    const RowIds& ids = FixedPointIds[index];
    int column = 0;
    const auto cell = [&] { return table.Cell(index, column++); };

    const auto enabled = cell().Check(ids.enabled, QString("Fixpoint trigger %1:").arg(index + 1), entry.enabled);
    const auto kinds = cell()
                           .Choice(ids.kind, {}, entry.kind, {text::Hourly, text::Daily, text::Weekly, text::Monthly})
                           .EnabledIf(enabled);
    const auto kind = [kinds] { return static_cast<ScheduleKind>(kinds->currentIndex()); };
    const auto hasTime = [kind] { return kind() != ScheduleKind::Hourly; };

    const auto days = cell().Choice(ids.day, {}, entry.day, {}).Width(DayListCharacters).EnabledIf(enabled);
    days.VisibleIf([kind] { return kind() == ScheduleKind::Weekly || kind() == ScheduleKind::Monthly; });
    FillDayList(*days, entry.kind);
    kinds.OnChange([days, kind] { FillDayList(*days, kind()); });

    cell().Spin(ids.hour, {}, entry.hour, 0, LastHour).EnabledIf(enabled).VisibleIf(hasTime);
    cell().Spin(ids.minute, {}, entry.minute, 0, LastMinute).EnabledIf(enabled).VisibleIf(hasTime);
}

void DialogScheduler::AddInterval(Form form)
{
    const auto enabled = form.Check(IdInterval, "Interval trigger:", m_schedule.intervalOn);
    form.Spin(IdDays, "Day(s):", m_schedule.days, 0, LongestIntervalDays).EnabledIf(enabled);
    form.Spin(IdHours, "Hour(s):", m_schedule.hours, 0, LastHour).EnabledIf(enabled);
    form.Spin(IdMinutes, "Minute(s):", m_schedule.minutes, 0, LastMinute).EnabledIf(enabled);
}

bool DialogScheduler::OnValidate()
{
    for (int index = 0; index < ScheduleInfo::EntryCount; ++index) {
        if (SettingsOf(m_schedule.entries[index]) != SettingsOf(m_opened.entries[index]))
            m_schedule.entries[index].runCount = 0;
    }
    return true;
}
