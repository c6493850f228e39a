#include "features/project_editor/ui/project/defaults/user_curve_list.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "workbench/dialogs/small_dialogs.h"

namespace {

struct ClockTime {
    explicit ClockTime(double time)
    {
        const int whole = static_cast<int>(std::clamp<double>(time, 0, INT_MAX));
        hours = whole / 3600;
        minutes = whole / 60 % 60;
        seconds = whole % 60;
    }

    int hours;
    int minutes;
    int seconds;
};

} // namespace

UCListCtrl::UCListCtrl()
{
    AddColumn("#", 50, Qt::AlignHCenter);
    AddColumn("Interval (h:mm:ss)", 165);
    AddColumn("Value", 70);
    AddColumn("Display", 75);
    onColumnClick = [this](int column) { OnColumnCommand(column); };
}

QSize UCListCtrl::sizeHint() const
{
    return {DialogListCtrl::sizeHint().width(), 130};
}

void UCListCtrl::ShowTable(std::vector<UserCurvePointInfo>* points, bool timesOfDay)
{
    m_points = points;
    m_timesOfDay = timesOfDay;
    if (points)
        SetColumnHeading(Time, timesOfDay ? "Point in time (hh:mm:ss)" : "Interval (hh:mm:ss)");
    Rebuild();
}

void UCListCtrl::Rebuild()
{
    DeleteAllRowsAndData();
    for (int row = 0; m_points && row < std::ssize(*m_points); ++row) {
        AddRow({IntToString(row + 1)});
        SetCellCheck(row, Mark, false);
        SetCellButton(row, Time, ButtonZone::RightEnd);
        SetCellEditable(row, Value);
        ShowPoint(row);
    }
}

void UCListCtrl::ShowPoint(int row)
{
    const UserCurvePointInfo& point = m_points->at(row);
    const ClockTime time(point.time);
    SetCellText(row, Time, Format("%d:%02d:%02d", time.hours, time.minutes, time.seconds));
    SetCellText(row, Value, FloatToString(point.value));
    SetCellCheck(row, Display, point.display);
}

void UCListCtrl::InsertPoint()
{
    CommitEdit();
    if (m_timesOfDay) {
        if (const std::optional<double> time = AskTime(0))
            InsertByTime({.time = *time});
        return;
    }
    QStringList positions;
    for (int position = 1; position <= GetItemCount() + 1; ++position)
        positions += IntToString(position);
    if (const int index = RunSelectionWindow(positions, "Insert position?", GetItemCount()); index >= 0) {
        m_points->emplace(m_points->begin() + index);
        Rebuild();
    }
}

void UCListCtrl::RemoveMarkedPoints()
{
    CommitEdit();
    for (int row = GetItemCount() - 1; row >= 0; --row) {
        if (IsCellChecked(row, Mark))
            m_points->erase(m_points->begin() + row);
    }
    Rebuild();
}

void UCListCtrl::OnCellCheckChanged(int row, int column, bool checked)
{
    if (column == Display)
        m_points->at(row).display = checked;
}

bool UCListCtrl::OnCellEditEnd(int row, int, QString& text)
{
    float& value = m_points->at(row).value;
    bool clean = true;
    const double typed = ParseFloatValue(text, &clean);
    if (!clean)
        text = FloatToString(value);
    else if (text != FloatToString(value))
        value = static_cast<float>(typed);
    return !clean;
}

bool UCListCtrl::OnCellButton(int row, int, QString&)
{
    EditPointTime(row);
    return false;
}

std::optional<double> UCListCtrl::AskTime(double shown) const
{
    DialogTimePoint dialog(m_timesOfDay ? "" : "Interval", m_timesOfDay);
    const ClockTime time(shown);
    dialog.hours = time.hours;
    dialog.minutes = time.minutes;
    dialog.seconds = time.seconds;
    if (dialog.DoModal() != IdOk)
        return std::nullopt;
    return dialog.hours * 3600.0 + dialog.minutes * 60.0 + dialog.seconds;
}

void UCListCtrl::EditPointTime(int row)
{
    UserCurvePointInfo point = m_points->at(row);
    const std::optional<double> time = AskTime(point.time);
    if (!time)
        return;
    point.time = *time;
    if (!m_timesOfDay) {
        m_points->at(row) = point;
        return ShowPoint(row);
    }
    m_points->erase(m_points->begin() + row);
    InsertByTime(point);
}

void UCListCtrl::InsertByTime(const UserCurvePointInfo& point)
{
    m_points->insert(std::ranges::find_if(*m_points, [&](const auto& other) { return other.time >= point.time; }),
                     point);
    Rebuild();
}

void UCListCtrl::ChangeMarked(const std::function<void(UserCurvePointInfo&)>& change)
{
    for (int row = 0; row < GetItemCount(); ++row) {
        if (IsCellChecked(row, Mark)) {
            change(m_points->at(row));
            ShowPoint(row);
        }
    }
}

void UCListCtrl::OnColumnCommand(int column)
{
    if (column == Mark) {
        ChooseCheckedRows(*this);
    } else if (column == Value) {
        AskValueOfMarked();
    } else if (column == Display) {
        if (const std::optional<bool> display = RunCheckDialog())
            ChangeMarked([&](UserCurvePointInfo& point) { point.display = *display; });
    } else if (!m_timesOfDay) {
        if (const std::optional<double> time = AskTime(UserCurvePointInfo().time))
            ChangeMarked([&](UserCurvePointInfo& point) { point.time = *time; });
    }
}

void UCListCtrl::AskValueOfMarked()
{
    const std::optional<QString> typed = ShowInputWindow({.caption = "Input new value"});
    if (!typed)
        return;
    bool clean = true;
    const auto value = static_cast<float>(ParseFloatValue(*typed, &clean));
    if (clean)
        ChangeMarked([value](UserCurvePointInfo& point) { point.value = value; });
    else
        ServiceMessageText("Invalid input!");
}
