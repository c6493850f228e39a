#include "features/alarms/ui/settings/set_alarm_values_dialog.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/project.h"
#include "features/alarms/alarm_editing.h"
#include "features/alarms/ui/settings/alarm_controls.h"
#include "features/alarms/ui/settings/level_dialogs.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "workbench/dialogs/small_dialogs.h"

#include <QHeaderView>

/// One row for each standard level, with a "Set" box before each attribute.
class SAVListCtrl : public DialogListCtrl {
public:
    explicit SAVListCtrl(const CProject& project);

    AlarmLevelChanges ChangesOf(int row) const;
    QSize sizeHint() const override;

protected:
    bool OnCellButton(int row, int column, QString& text) override;

private:
    using enum DialogSetAlarmValues::Column;

    /// What the cells of a row cannot hold.
    struct RowValues {
        Color colour = Rgb(255, 0, 0);
        std::uint32_t groups = 0;
        std::array<ActionSlotChoice, ActionsPerLevel> actions;
    };

    void AddLevelRow(int row);

    const CProject& m_project;
    std::array<RowValues, StandardLevelCount> m_values;
};

SAVListCtrl::SAVListCtrl(const CProject& project) : m_project(project)
{
    constexpr int SetWidth = 45;
    constexpr std::pair<const char*, int> Attributes[] = {{"On", 40},    {"Type", 75},         {"Value", 60},
                                                          {"Color", 60}, {"Delay", 60},        {"Hysteresis", 70},
                                                          {"Log", 50},   {"Alarm groups", 100}};
    gridLines = true;
    numberColumns = {Hysteresis};
    AddColumn("Level", SetWidth, Qt::AlignHCenter);
    for (const auto& [heading, width] : Attributes) {
        AddColumn("Set", SetWidth, Qt::AlignHCenter);
        AddColumn(heading, width, Qt::AlignHCenter);
    }
    AddColumn("Alarm actions", 100, Qt::AlignHCenter);
    for (int row = 0; row < StandardLevelCount; ++row)
        AddLevelRow(row);
}

void SAVListCtrl::AddLevelRow(int row)
{
    constexpr int MaxTextLength = 20;
    AddRow({QString::number(row + 1)});
    for (const int column : {SetOn, On, SetType, SetValue, SetColour, SetDelay, SetHysteresis, SetLog, Log, SetGroups})
        SetCellCheck(row, column, false);
    SetCellCombo(row, Type, true, AlarmTypeChoices(AlarmTypeListText), AlarmTypeCount, 0);
    for (const int column : {Value, Delay, Hysteresis}) {
        SetCellEditable(row, column);
        SetCellTextLimit(row, column, MaxTextLength);
    }
    SetCellTextColors(row, Colour, {}, {}, m_values[row].colour);
    for (const int column : {Colour, Groups, Actions})
        SetCellButton(row, column, ButtonZone::RightEnd);
}

QSize SAVListCtrl::sizeHint() const
{
    return {horizontalHeader()->length() + 2 * frameWidth(), (StandardLevelCount + 3) * rowHeight(0)};
}

bool SAVListCtrl::OnCellButton(int row, int column, QString& text)
{
    RowValues& values = m_values.at(row);
    if (column == Groups) {
        SelectAlarmGroups(values.groups);
        text = FormatAlarmGroups(values.groups);
        return true;
    }
    if (column == Actions) {
        DialogSetAlarmActions(m_project, values.actions).DoModal();
    } else if (DialogColor dialog(values.colour); dialog.exec() == QDialog::Accepted) {
        values.colour = dialog.GetColor();
        SetCellTextColors(row, Colour, {}, {}, values.colour);
    }
    return false;
}

AlarmLevelChanges SAVListCtrl::ChangesOf(int row) const
{
    const auto ifSet = [&](int column, auto value) {
        return IsCellChecked(row, column) ? std::optional(value) : std::nullopt;
    };
    const RowValues& values = m_values.at(row);
    AlarmLevelChanges changes{
        .enabled = ifSet(SetOn, IsCellChecked(row, On)),
        .type = ifSet(SetType, static_cast<AlarmType>(FindComboEntry(row, Type))),
        .valueText = ifSet(SetValue, NormalizeAlarmValueText(GetCellText(row, Value))),
        .colour = ifSet(SetColour, values.colour),
        .delayText = ifSet(SetDelay, NormalizeAlarmValueText(GetCellText(row, Delay))),
        .hysteresis = ifSet(SetHysteresis, static_cast<float>(ParseFloatValue(GetCellText(row, Hysteresis)))),
        .log = ifSet(SetLog, IsCellChecked(row, Log)),
        .alarmGroups = ifSet(SetGroups, values.groups),
        .actions = {},
    };
    for (int slot = 0; slot < ActionsPerLevel; ++slot) {
        if (values.actions[slot].set)
            changes.actions[slot] = values.actions[slot].action;
    }
    return changes;
}

DialogSetAlarmActions::DialogSetAlarmActions(const CProject& project,
                                             std::array<ActionSlotChoice, ActionsPerLevel>& choices)
    : XDialog("Alarmaktionen setzen")
{
    SetInitialSize(440);
    const QStringList actions = AlarmActionChoices(project.settings.alarms.actions, ActionTextMode::Plain);
    Form group = Body().Group("Actions on alarm detection:");
    for (int slot = 0; slot < ActionsPerLevel; ++slot) {
        Form row = group.Row();
        row.Check(IdSet[slot], Format("Set action %d:", slot + 1), choices[slot].set);
        row.Choice(IdSlotAction[slot], {}, choices[slot].action, actions);
    }
}

DialogSetAlarmValues::DialogSetAlarmValues(const CProject& project)
    : XDialog("Set alarm values"), m_project(project), m_list(Body().Add(IdList, new SAVListCtrl(project)))
{
}

bool DialogSetAlarmValues::OnValidate()
{
    m_list->CommitEdit();
    for (int level = 0; level < StandardLevelCount; ++level) {
        changes[level] = m_list->ChangesOf(level);
        if (changes[level].valueText && !ValidateAlarmValueText(m_project, *changes[level].valueText))
            return Refuse(m_list, InvalidAlarmValueMessage(level));
        if (changes[level].delayText && !ValidateAlarmValueText(m_project, *changes[level].delayText))
            return Refuse(m_list, InvalidAlarmDelayMessage(level));
    }
    return true;
}
