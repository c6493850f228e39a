#include "engine/acquisition/manager/start_summary.h"

#include "common/connector.h"
#include "common/time/time_text.h"
#include "engine/acquisition/manager/texts.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/model/texts.h"

#include <algorithm>

namespace {

using enum ScriptEvent;

bool HasScriptFor(const CProject& project, std::initializer_list<ScriptEvent> events)
{
    return std::ranges::any_of(events,
                               [&](ScriptEvent event) { return project.settings.automation.scripts[event].enabled; });
}

Flags<TestAction> OutputOf(AlarmActionType type)
{
    switch (type) {
    case ALARM_ACTION_OUTPUT:
        return TestAction::DigitalOutputs;
    case ALARM_ACTION_SMS:
        return TestAction::Sms;
    case ALARM_ACTION_EMAIL:
        return TestAction::Email;
    case ALARM_ACTION_SCRIPT:
        return TestAction::Scripts;
    default:
        return {};
    }
}

Flags<TestAction> ChannelActions(const CProject& project)
{
    Flags<TestAction> found;
    for (const Channel& channel : project.channels) {
        for (const AlarmLevelSettings& level : channel.settings.levels) {
            if (!level.enabled)
                continue;
            if (level.flags.Has(ALARM_FLAG_HAS_MESSAGE))
                found.Set(TestAction::AlarmMessages);
            if (level.flags.Has(ALARM_FLAG_LOG))
                found.Set(TestAction::AlarmLogging);
            for (const int action : level.actions)
                found.Set(OutputOf(project.settings.alarms.Action(action).type));
        }
        if (std::ranges::any_of(channel.settings.outputs,
                                [](const auto& output) { return !output.outputName.isEmpty(); }))
            found.Set(TestAction::AnalogOutputs);
    }
    return found;
}

bool HasAlarmAnalogOutput(const CProject& project)
{
    for (const Channel& channel : project.channels) {
        if (std::ranges::any_of(channel.settings.alarmAnalogOutputs, &AlarmAnalogOutput::enabled))
            return true;
    }
    return false;
}

bool PrintsAutomatically(const AutomationSettings& automation)
{
    return automation.flags.HasAny({AUTOMATION_GRAPHIC_AT_STOP, AUTOMATION_GRAPHIC_AT_AUTOFILE,
                                    AUTOMATION_STATISTIC_AT_AUTOFILE, AUTOMATION_STATISTIC_AT_STOP}) ||
           std::ranges::any_of(automation.scheduledStatisticPrints, &ScheduledStatisticPrint::enabled) ||
           std::ranges::any_of(automation.scheduledAlarmPrints, &ScheduledAlarmPrint::enabled);
}

QString TimeText(TimeValue time)
{
    return time > 0 ? FormatDateTime(time) : QString();
}

QString TimeText(const AutoTime& automatic)
{
    return automatic.enabled ? TimeText(automatic.time) : QString();
}

} // namespace

QString FormatSpecialSettings(const CProject& project)
{
    const ProjectSettings& settings = project.settings;
    const Flags<TestAction> actions = ChannelActions(project);
    QStringList items;
    const auto add = [&items](const Text& item, bool applies) {
        if (applies)
            items.append(LoadResourceText(item));
    };
    add(text::SummaryTimeControl,
        settings.autoStart.enabled || settings.autoStop.enabled || settings.autoStopDuration.enabled);
    add(text::SummaryExternalControl, settings.external.startEnabled || settings.external.stopEnabled);
    add(text::Script,
        actions.Has(TestAction::Scripts) ||
            HasScriptFor(project, {StartMeasurement, EachScan, StopMeasurement, AutoFileCompleted, BeforeScan}));
    add(text::AutoFile, settings.autoFile.IsOn());
    add(text::SummaryDynamicAlarmFile, settings.alarms.useDynamicAlarmFile);
    add(text::SummaryDataReduction, settings.reduction.type != ReductionType::Off);
    add(text::SummaryBatchFile, settings.electronicRecords.enabled);
    add(text::SummaryPrintout,
        PrintsAutomatically(settings.automation) || Connected<ResourceAnalyses>().HasAutomaticReport(project));
    add(text::Output, actions.Has(TestAction::AnalogOutputs) || HasAlarmAnalogOutput(project));
    add(text::SummaryProcessMonitoring, !settings.screens.items.empty());
    add(text::SummaryAutoExport,
        settings.automation.flags.HasAny(
            {AUTOMATION_EXPORT_AT_STOP, AUTOMATION_EXPORT_AT_AUTOFILE, AUTOMATION_EXPORT_EACH_SCAN}));
    if (settings.cloudConnection >= 0)
        items.append("Cloud");
    if (settings.sqlConnection >= 0)
        items.append("SQL");
    return items.join(", ");
}

Flags<TestAction> AvailableTestActions(const CProject& project)
{
    Flags<TestAction> actions = ChannelActions(project);
    if (HasScriptFor(project, {StartMeasurement, EachScan, StopMeasurement, DaqPreparation, Scheduler, BeforeScan}))
        actions.Set(TestAction::Scripts);
    return actions;
}

QStringList FormatProjectStatus(const CProject& project)
{
    if (!project.IsMeasuring())
        return {};
    const ProjectRunState& run = project.run;
    const bool waiting = run.state.Has(RunState::WaitingForStartTime) || !run.state.Has(RunState::Polling);
    const QString status =
        waiting && project.batch.linked ? QString() : LoadResourceText(waiting ? text::Waiting : text::ProjectActive);
    return {status, run.startTime > 0 ? TimeText(run.startTime.load()) : TimeText(project.settings.autoStart),
            TimeText(project.settings.autoStop), TimeText(run.scanCount > 0 ? run.scanTime.load() : 0),
            TimeText(project.recording.lastSaveTime)};
}
