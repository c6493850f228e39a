#include "features/export/ui/automation/automation_sheet.h"

#include "common/format.h"
#include "features/export/ui/automation/print_option_dialogs.h"
#include "features/value_windows/ui/statistics/statistic_options_dialog.h"
#include "workbench/dialogs/scheduler_dialog.h"

namespace {

template <class Dialog, class Options>
void TakeOnOk(Dialog&& dialog, Options& options)
{
    if (dialog.DoModal() == IdOk)
        options = dialog.options;
}

QString SchedulerCaption(int index)
{
    return Format("Scheduler %d:", index + 1);
}

} // namespace

DialogAutomationPrint::DialogAutomationPrint(const SettingsAccess& access, AutomationSettings& settings)
    : XPropertyPage("Print"), m_access(access), m_settings(settings)
{
    AddGraphicPrintouts();
    AddStatisticPrintouts();
    AddAlarmPrintouts();
}

void DialogAutomationPrint::AddGraphicPrintouts()
{
    constexpr RowIds AtStop{3816, 4127};
    constexpr RowIds AtAutoFile{3822, 4128};
    Form group = Body().Group("Graphic printouts:");
    AddRow(group, AtStop, "Graphic printout on end of data acquisition",
           FlagBit(m_settings.flags, AUTOMATION_GRAPHIC_AT_STOP),
           [this] { EditGraphicOptions(m_settings.graphicPrints[PrintAtStop]); });
    AddRow(group, AtAutoFile, "Graphic printout, when AutoFile has been finished",
           FlagBit(m_settings.flags, AUTOMATION_GRAPHIC_AT_AUTOFILE),
           [this] { EditGraphicOptions(m_settings.graphicPrints[PrintAtAutoFile]); });
}

void DialogAutomationPrint::AddStatisticPrintouts()
{
    constexpr std::array<RowIds, 3> Scheduled{{{4115, 4117, 3285}, {4116, 4119, 3286}, {4118, 4120, 3287}}};
    constexpr RowIds AtStop{3817, 4121};
    constexpr RowIds AtAutoFile{3823, 4122};
    Form group = Body().Group("Statistic printouts:");
    for (int index = 0; index < std::ssize(Scheduled); ++index) {
        ScheduledStatisticPrint& entry = m_settings.scheduledStatisticPrints[index];
        AddRow(
            group, Scheduled[index], SchedulerCaption(index), entry.enabled,
            [this, &entry] { EditStatisticOptions(entry.options, true); }, &entry.schedule);
    }
    AddRow(group, AtStop, "Statistic printout on end of data acquisition",
           FlagBit(m_settings.flags, AUTOMATION_STATISTIC_AT_STOP),
           [this] { EditStatisticOptions(m_settings.statisticPrints[PrintAtStop], false); });
    AddRow(group, AtAutoFile, "Statistic printout, when AutoFile has been finished",
           FlagBit(m_settings.flags, AUTOMATION_STATISTIC_AT_AUTOFILE),
           [this] { EditStatisticOptions(m_settings.statisticPrints[PrintAtAutoFile], false); });
}

void DialogAutomationPrint::AddAlarmPrintouts()
{
    constexpr std::array<RowIds, 2> Scheduled{{{4123, 4124, 4136}, {4125, 4126, 4137}}};
    constexpr RowIds AtStop{3818, 4129};
    constexpr RowIds AtAutoFile{3824, 4130};
    Form group = Body().Group("Alarm printouts:");
    for (int index = 0; index < std::ssize(Scheduled); ++index) {
        ScheduledAlarmPrint& entry = m_settings.scheduledAlarmPrints[index];
        AddRow(
            group, Scheduled[index], SchedulerCaption(index), entry.enabled,
            [this, &entry] { EditAlarmOptions(entry.options, false); }, &entry.schedule);
    }
    AddRow(
        group, AtStop, "Alarm printout on end of data acquisition", FlagBit(m_settings.flags, AUTOMATION_ALARM_AT_STOP),
        [this] { EditAlarmOptions(m_settings.alarmPrints[PrintAtStop].options, false); }, nullptr, true);
    AddRow(
        group, AtAutoFile, "Alarm printout, when AutoFile has been finished",
        FlagBit(m_settings.flags, AUTOMATION_ALARM_AT_AUTOFILE),
        [this] { EditAlarmOptions(m_settings.alarmPrints[PrintAtAutoFile].options, true); }, nullptr, true);
}

void DialogAutomationPrint::AddRow(Form group, RowIds ids, const UiText& caption, Bound<bool> on,
                                   std::function<void()> editOptions, ScheduleInfo* schedule, bool optionsAlways)
{
    Form row = group.Row();
    const auto check = row.Check(ids.check, caption, std::move(on));
    row.Stretch();
    if (schedule)
        row.Button(ids.schedule, "Set...", [schedule] { DialogScheduler(*schedule).DoModal(); }).EnabledIf(check);
    const auto options = row.Button(ids.options, "Options...", std::move(editOptions));
    if (!optionsAlways)
        options.EnabledIf(check);
}

void DialogAutomationPrint::EditGraphicOptions(GraphicPrintOptions& options)
{
    TakeOnOk(DialogGraphicPrintOptions(m_access.edited, m_access.document, options), options);
}

void DialogAutomationPrint::EditStatisticOptions(StatisticPrintOptions& options, bool scheduled)
{
    using enum DialogStatisticOptions::Mode;
    TakeOnOk(DialogStatisticOptions(m_access.edited, scheduled ? ScheduledPrint : FilePrint, options), options);
    TidyChannelList(m_access.edited, options.channels, options.selectedChannels);
}

void DialogAutomationPrint::EditAlarmOptions(AlarmPrintOptions& options, bool forAutoFile)
{
    TakeOnOk(DialogAlarmPrintOptions(m_access.edited, options, forAutoFile), options);
}
