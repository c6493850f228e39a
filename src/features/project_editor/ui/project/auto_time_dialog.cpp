#include "features/project_editor/ui/project/auto_time_dialog.h"

#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/time/time_text.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/texts.h"
#include "engine/texts.h"
#include "features/project_editor/ui/project/texts.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/forms/form_table.h"
#include "toolkit/lists/dialogs/dialog_list.h"

namespace {

enum TriggerColumn : int {
    MarkColumn,
    ChannelColumn,
    TypeColumn,
    ValueColumn,
    ActionColumn
};

constexpr int MaxScans = 99'999'999;
constexpr int PretriggerLength = 5;
constexpr Color MarkColour = 0x7878FF;

auto AutomaticSettingsOf(const ProjectSettings& settings)
{
    return std::tuple(settings.autoStart, settings.autoStop, settings.autoStopDuration, settings.autoStopScans,
                      settings.timeSync, settings.external, settings.triggers, settings.pretriggerInterval);
}

QStringList NumbersBelow(int end)
{
    QStringList numbers;
    for (int number = 0; number < end; ++number)
        numbers += QString::number(number);
    return numbers;
}

} // namespace

AutoTimeDialog::AutoTimeDialog(const SettingsAccess& access)
    : XDialog("Automatic data acquisition", nullptr, DialogButtons::OkCancelHelp), m_project(access.edited),
      m_start(m_project.settings.autoStart.time), m_stop(m_project.settings.autoStop.time),
      m_triggers(m_project.settings.triggers)
{
    SetHelpContext(text::AutoTimeTopic.id);
    Form form = Body().Column().EnabledIf([mayEdit = access.mayEditBase] { return mayEdit; });
    Form times = form.Group({});
    AddTimes(times, access.document.batch.linked);
    AddLimits(times);

    ExternalStartStop& external = m_project.settings.external;
    Form inputs = form.Group({}).EnabledIf([running = access.document.IsMeasuring()] { return !running; });
    AddInput(inputs.Row(), IdStartInputOn, IdStartInput, "Start with input:", external.startEnabled,
             external.startInput);
    AddInput(inputs.Row(), IdStopInputOn, IdStopInput, "Stop with input:", external.stopEnabled, external.stopInput);
    AddTriggers(form.Group("Trigger by channel value:"));
}

void AutoTimeDialog::AddTimes(Form form, bool inBatchUnit)
{
    ProjectSettings& settings = m_project.settings;
    FormTable table(*this, form);
    table.Cell(0, 0).Check(IdStartOn, "Start time:", settings.autoStart.enabled).SetEnabled(!inBatchUnit);
    table.Cell(0, 1).Display(IdStartTime, {});
    table.Cell(1, 0).Check(IdStopOn, "Stop time:", settings.autoStop.enabled).SetEnabled(!inBatchUnit);
    table.Cell(1, 1).Display(IdStopTime, {});
    table.Cell(0, 2).Button(IdChangeTime, "Change time...", [this] {
        RunTimeDialog(m_start, m_stop, {.type = TimeDialogType::Milliseconds});
        ShowTimes();
    });
    ShowTimes();
    AddExchange({}, [this, &settings] {
        settings.autoStart.time = m_start;
        settings.autoStop.time = m_stop;
    });
}

void AutoTimeDialog::ShowTimes()
{
    FindControl<XStatic>(*this, IdStartTime)->setText(FormatDateTime(m_start));
    FindControl<XStatic>(*this, IdStopTime)->setText(FormatDateTime(m_stop));
}

void AutoTimeDialog::AddLimits(Form form)
{
    AutoStopDuration& duration = m_project.settings.autoStopDuration;
    Form row = form.Row();
    auto on = row.Check(IdDurationOn, "Stop data acquisition after", duration.enabled);
    row.Number(IdDurationHours, {}, duration.hours).Width(6).Unit("hours and").EnabledIf(on);
    row.Number(IdDurationMinutes, {}, duration.minutes).Width(6).Unit("minutes").EnabledIf(on);

    AutoStopScans& scans = m_project.settings.autoStopScans;
    row = form.Row();
    on = row.Check(IdScansOn, "Stop data acquisition after", scans.enabled);
    row.Number(IdScans, {}, scans.count).Range(1, MaxScans).Unit("scans").EnabledIf(on);

    TimeSync& sync = m_project.settings.timeSync;
    row = form.Row();
    on = row.Check(IdSyncOn, "Time sync (SR > 1s):", sync.enabled);
    row.Choice(IdSyncHour, {}, sync.hourOffset, NumbersBelow(24)).Width(4).Unit("h").EnabledIf(on);
    row.Choice(IdSyncMinute, {}, sync.minuteOffset, NumbersBelow(60)).Width(4).Unit("m").EnabledIf(on);
}

void AutoTimeDialog::AddInput(Form row, int checkId, int listId, const char* caption, bool& enabled, QString& name)
{
    QStringList names = OfferedNames(DigitalInputList());
    const bool inputsExist = !names.isEmpty();
    if (!name.isEmpty() && !names.contains(name, Qt::CaseInsensitive))
        names.prepend(name);

    const auto on = row.Check(checkId, caption, enabled).SetEnabled(!names.isEmpty());
    const auto list = row.Choice(listId, {}, {}, names).EnabledIf(on).EnabledIf([inputsExist] { return inputsExist; });
    list->setCurrentIndex(std::max(list->findText(name, Qt::MatchFixedString), 0));
    AddExchange({}, [list, &name, &enabled] {
        // The entry that is merely shown first is no choice of the user's.
        if (enabled || !name.isEmpty() || list->currentIndex() > 0)
            name = list->currentText();
    });
}

void AutoTimeDialog::AddTriggers(Form form)
{
    Form row = form.Row();
    m_list = row.Add(IdTriggers, new DialogListCtrl);
    m_list->setMaximumHeight(160);
    m_list->AddColumn("#", 45, Qt::AlignHCenter);
    for (const Text heading : {text::Channel, text::TriggerTypeColumn, text::Value, text::Action})
        m_list->AddColumn(LoadResourceText(heading), 65);
    m_list->numberColumns = {ChannelColumn, ValueColumn};
    FillTriggers();
    AddExchange({}, [this] {
        ReadTriggers();
        m_project.settings.triggers = m_triggers;
    });

    Form buttons = row.Column();
    buttons.Button(IdAddTrigger, "Add trigger", [this] {
        ReadTriggers();
        m_triggers.emplace_back();
        FillTriggers();
    });
    buttons.Button(IdRemoveTrigger, "Remove trigger", [this] { OnRemoveTriggers(); });
    form.Number(IdPretrigger, "Pretrigger sample rate (s):", m_project.settings.pretriggerInterval)
        .MaxLength(PretriggerLength);
}

void AutoTimeDialog::FillTriggers()
{
    const QStringList types{"H", "L"};
    const QStringList actions{LoadResourceText(text::Start), LoadResourceText(text::TriggerStops)};
    m_list->DeleteAllRowsAndData();
    for (const TriggerInfo& trigger : m_triggers) {
        const int row = m_list->AddRow({IntToString(m_list->GetItemCount() + 1),
                                        IntToString(trigger.channelNumber),
                                        {},
                                        FloatToString(trigger.threshold)});
        m_list->SetCellCheck(row, MarkColumn, false);
        m_list->SetCellCheckColor(row, MarkColumn, MarkColour);
        m_list->SetCellEditable(row, ChannelColumn);
        m_list->SetCellEditable(row, ValueColumn);
        m_list->SetCellCombo(row, TypeColumn, true, types, 2, static_cast<int>(trigger.comparison));
        m_list->SetCellCombo(row, ActionColumn, true, actions, 2, static_cast<int>(trigger.kind));
    }
}

void AutoTimeDialog::ReadTriggers()
{
    m_list->CommitEdit();
    for (int row = 0; row < std::ssize(m_triggers); ++row) {
        TriggerInfo& trigger = m_triggers[row];
        trigger.channelNumber = LeadingInt(m_list->GetCellText(row, ChannelColumn));
        trigger.comparison = static_cast<TriggerComparison>(m_list->FindComboEntry(row, TypeColumn));
        trigger.kind = static_cast<TriggerKind>(m_list->FindComboEntry(row, ActionColumn));
        // The shown text has fewer digits than the stored number.
        if (const QString value = m_list->GetCellText(row, ValueColumn); value != FloatToString(trigger.threshold))
            trigger.threshold = static_cast<float>(ParseFloatValue(value));
    }
}

void AutoTimeDialog::OnRemoveTriggers()
{
    ReadTriggers();
    for (int row = m_list->GetItemCount() - 1; row >= 0; --row) {
        if (m_list->IsCellChecked(row, MarkColumn))
            m_triggers.erase(m_triggers.begin() + row);
    }
    FillTriggers();
}

void AutoTimeDialog::OnOK()
{
    const auto isOn = [this](int id) { return FindControl<QCheckBox>(*this, id)->isChecked(); };
    if (isOn(IdStartOn) && isOn(IdStopOn) && m_start > m_stop)
        return ShowMessage(text::TimeInputError);
    const auto before = AutomaticSettingsOf(m_project.settings);
    XDialog::OnOK();
    m_modified = AutomaticSettingsOf(m_project.settings) != before;
}
