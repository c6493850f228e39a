#include "features/alarms/ui/settings/level_dialogs.h"

#include "common/format.h"
#include "common/system/texts.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "features/alarms/alarm_editing.h"
#include "features/alarms/ui/settings/alarm_controls.h"
#include "features/alarms/ui/settings/texts.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "workbench/dialogs/dialog_helpers.h"

namespace {

constexpr int MaxAckOutputSeconds = 9999;
constexpr int MaxEventDelaySeconds = 99999;
constexpr int MaxAckDelayLength = 10;

/// For two radio buttons, of which the second sets the flag.
Bound<int> FlagChoice(AlarmLevelFlags& flags, AlarmLevelFlag flag)
{
    return {[&flags, flag] { return flags.Has(flag) ? 1 : 0; },
            [&flags, flag](int index) { flags.Assign(flag, index == 1); }};
}

} // namespace

AlarmActionDialog::AlarmActionDialog(const CProject& project, AlarmLevelSettings& level)
    : XDialog("Alarm actions", nullptr, DialogButtons::OkCancelHelp)
{
    SetHelpContext(text::ChannelAlarmsTopic.id);
    SetInitialSize(440);

    const QStringList choices = AlarmActionChoices(project.settings.alarms.actions, ActionTextMode::Plain);
    Form detection = Body().Group("Actions on alarm detection:");
    for (int slot = 0; slot < ActionsPerLevel; ++slot)
        detection.Choice(IdSlotAction[slot], Format("Action %d:", slot + 1), level.actions[slot], choices);

    Body().Group("Control actions:").Check(IdStop, "Stop data acquisition", FlagBit(level.flags, ALARM_FLAG_STOP_DAQ));

    Form acknowledgement = Body().Group("Actions on alarm acknowledgement:");
    const auto output = acknowledgement.Choice(IdOutput, "Set output:", {}, {});
    FillDigitalOutputCombo(*output, level.ackOutputName);
    AddExchange({}, [output, &level] { level.ackOutputName = GetComboSelectionText(*output); });
    acknowledgement.Number(IdDuration, "Duration:", level.ackOutputDuration)
        .Range(1, MaxAckOutputSeconds)
        .Unit("second(s)")
        ->AcceptDigitsOnly();
}

DialogChannelAlarmOptions::DialogChannelAlarmOptions(AlarmLevelSettings& level)
    : XDialog("Options"), m_groups(level.alarmGroups)
{
    Body()
        .Group("Alarm start time:")
        .Radios({}, FlagChoice(level.flags, ALARM_FLAG_START_AFTER_DELAY),
                {{IdStartAtLimit, "Limit exceeding"}, {IdStartAfterDelay, "Valid alarm (after delay)"}});
    Body()
        .Group("Device synchronisation:")
        .Radios({}, FlagChoice(level.flags, ALARM_FLAG_SYNC_VALUE_ONLY),
                {{IdSyncAll, "Update alarm activation, type and value"}, {IdSyncValue, "Update alarm value only"}});
    AddAlarmOptions(level);
    AddInfolink(level.infolinkPath);
    Body().Group("Alarm groups:").Row().Button(IdGroups, "Define alarm groups...", [this] {
        SelectAlarmGroups(m_groups);
    });
    AddExchange({}, [this, &level] { level.alarmGroups = m_groups; });
    Body()
        .Group("Options:")
        .Check(IdSimulate, "Simulate alarm with next scan", FlagBit(level.flags, ALARM_FLAG_SIMULATE));
}

void DialogChannelAlarmOptions::AddAlarmOptions(AlarmLevelSettings& level)
{
    Form options = Body().Group("Alarm options:");
    const auto retrigger = options.Check(IdRetrigger, "Retrigger alarm after acknowledge",
                                         FlagBit(level.flags, ALARM_FLAG_RETRIGGER_AFTER_ACK));
    Form row = options.Row();
    const auto delayed = row.Check(IdDelayAfterAck, "Delay after ACK", FlagBit(level.flags, ALARM_FLAG_DELAY_AFTER_ACK))
                             .EnabledIf(retrigger);
    row.Edit(IdAckDelay, {}, level.ackDelayText)
        .MaxLength(MaxAckDelayLength)
        .Width(MaxAckDelayLength)
        .Unit("s")
        .EnabledIf(delayed);
    options.Check(IdHold, "Hold alarm status in case of invalid channel data",
                  FlagBit(level.flags, ALARM_FLAG_HOLD_ON_INVALID));
}

void DialogChannelAlarmOptions::AddInfolink(QString& path)
{
    Form group = Body().Group("Infolink:");
    const auto edit = group.Edit(IdInfolink, {}, path);
    group.Beside(edit).BrowseButton(IdBrowse, [edit] {
        const QString chosen = ChooseFile({.description = text::AllFilesFilter, .pattern = "*.*"});
        if (!chosen.isEmpty())
            edit->setText(chosen);
    });
}

DialogAlarmDelay::DialogAlarmDelay(const CProject& project, AlarmDelayInfo& delay)
    : XDialog("Extended alarm delay settings")
{
    Form group = Body().Group("Event related delay:");
    const auto used = group.Check(IdUseEvent, "Use event control", delay.useEventControl);
    group.Choice(IdChannel, "Event channel:", delay.eventChannelIndex, ChannelChoiceLines(project)).EnabledIf(used);
    group.Check(IdInvert, "Invert input signal", delay.invertInput);

    const auto action =
        group.Radios("Action:", delay.delayAction, {{IdDelay, "Delay alarm for"}, {IdSuspend, "Suspend alarm"}})
            .EnabledIf(used);
    const Condition delaying = action->Button(static_cast<int>(AlarmDelayAction::Delay));
    Form besideFirstButton = group.Beside(action).Column();
    besideFirstButton.Number(IdSeconds, {}, delay.delaySeconds)
        .Range(1, MaxEventDelaySeconds)
        .Unit("s")
        .EnabledIf(delaying)
        ->AcceptDigitsOnly();

    QStringList events;
    using enum AlarmEventKind;
    for (const AlarmEventKind kind : {Rising, Falling, BothEdges, High})
        events += AlarmEventText(kind);
    group.Choice(IdEvent, "Event:", delay.eventKind, events).EnabledIf(delaying);
    group.Check(IdRetrigger, "Retrigger on event", delay.retriggerOnEvent).EnabledIf(delaying);
}

DialogChannelAlarmCommonOptions::DialogChannelAlarmCommonOptions(
    std::array<AlarmAnalogOutput, OutputsPerChannel>& outputs)
    : XDialog("Alarm options")
{
    static constexpr int CheckColumn = 0;
    static constexpr int NameColumn = 1;
    static constexpr int DropDownRows = 10;

    const auto list = Body().Group("Output of alarms to analog outputs ").Add(IdList, new DialogListCtrl);
    list->AddColumn("#", 50);
    list->AddColumn("Output", 215);

    QStringList names = OfferedNames(AnalogOutputList());
    for (const AlarmAnalogOutput& output : outputs) {
        if (!names.contains(output.outputName))
            names += output.outputName;
    }
    for (const AlarmAnalogOutput& output : outputs) {
        const int row = list->AddRow({QString::number(list->GetItemCount() + 1)});
        list->SetCellCheck(row, CheckColumn, output.enabled);
        list->SetCellCombo(row, NameColumn, true, names, DropDownRows,
                           static_cast<int>(names.indexOf(output.outputName)));
    }
    AddExchange({}, [list, &outputs] {
        for (int row = 0; row < OutputsPerChannel; ++row)
            outputs[row] = {list->IsCellChecked(row, CheckColumn), list->GetCellText(row, NameColumn)};
    });
}

void SelectAlarmGroups(std::uint32_t& groups)
{
    XCheckBoxSelect dialog("Select alarm groups");
    dialog.columns = {{"#", 50}, {"Group", 100}};
    for (int group = 0; group < AlarmGroupCount; ++group) {
        const std::uint32_t bit = 1u << group;
        dialog.rows.push_back({(groups & bit) != 0, {QString::number(group + 1), FormatAlarmGroups(bit)}});
    }
    if (dialog.DoModal() != IdOk)
        return;
    for (int group = 0; group < AlarmGroupCount; ++group) {
        const std::uint32_t bit = 1u << group;
        groups = dialog.rows[group].state ? groups | bit : groups & ~bit;
    }
}
