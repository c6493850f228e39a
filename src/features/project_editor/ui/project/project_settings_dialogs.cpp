#include "features/project_editor/ui/project/project_settings_dialogs.h"

#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/alarms/ui/settings/alarm_dialog.h"
#include "features/alarms/ui/settings/channel_alarm_dialog.h"
#include "features/alarms/ui/settings/set_alarm_values_dialog.h"
#include "features/project_editor/ui/math/math_editors.h"
#include "features/project_editor/ui/project/auto_file_sheet.h"
#include "features/project_editor/ui/project/auto_time_dialog.h"
#include "features/project_editor/ui/project/defaults/project_default_sheet.h"
#include "features/project_editor/ui/project/defaults/user_curves_page.h"
#include "features/project_editor/ui/project/dr_dialog.h"
#include "features/project_editor/ui/project/extras/project_extras_sheet.h"
#include "features/project_editor/ui/project/path_dialog.h"

namespace {

SettingsResult Confirmed(bool modified)
{
    return modified ? SettingsResult::Modified : SettingsResult::Unchanged;
}

/// Tells whether the target was different.
template <class Value>
bool Take(Value& target, const Value& edited)
{
    return std::exchange(target, edited) != edited;
}

} // namespace

SettingsResult ProjectSettingsDialogs::EditPaths(const SettingsAccess& access)
{
    ProjectSettings& settings = access.edited.settings;
    const auto paths = [&] { return std::tuple(settings.functionFile, settings.polynomialFile, settings.secondCopy); };
    const auto before = paths();
    if (PathDialog(settings, !access.mayEditBase).DoModal() != IdOk)
        return SettingsResult::Cancelled;
    return Confirmed(paths() != before);
}

SettingsResult ProjectSettingsDialogs::EditAutoFile(const SettingsAccess& access)
{
    UpdateDataFileInfo(access.edited);
    AutoFileSheet sheet(access);
    if (sheet.DoModal() != IdOk)
        return SettingsResult::Cancelled;
    const bool autoFileModified = Take(access.edited.settings.autoFile, sheet.autoFile);
    ScriptEventEntry& script = access.edited.settings.automation.scripts[ScriptEvent::Unnamed];
    const bool scriptModified = script.enabled != sheet.recordScript.enabled || script.file != sheet.recordScript.file;
    if (scriptModified)
        script = {.enabled = sheet.recordScript.enabled, .file = sheet.recordScript.file, .script = {}};
    return Confirmed(Take(access.edited.settings.electronicRecords, sheet.batchFiles) || autoFileModified ||
                     scriptModified);
}

SettingsResult ProjectSettingsDialogs::EditDataReduction(const SettingsAccess& access)
{
    DRDialog dialog(access.edited.settings.reduction, access.mayEditBase);
    if (dialog.DoModal() != IdOk)
        return SettingsResult::Cancelled;
    return Confirmed(Take(access.edited.settings.reduction, dialog.reduction));
}

SettingsResult ProjectSettingsDialogs::EditAutoTimes(const SettingsAccess& access)
{
    AutoTimeDialog dialog(access);
    return dialog.DoModal() == IdOk ? Confirmed(dialog.IsModified()) : SettingsResult::Cancelled;
}

SettingsResult ProjectSettingsDialogs::EditAlarmSettings(const SettingsAccess& access)
{
    AlarmDialog dialog(access.edited, access.document.IsMeasuring());
    return dialog.DoModal() == IdOk ? Confirmed(dialog.IsModified()) : SettingsResult::Cancelled;
}

SettingsResult ProjectSettingsDialogs::EditExtras(const SettingsAccess& access, SaveMode saveMode,
                                                  std::optional<ConfigColumn> column)
{
    ProjectExtrasSheet sheet(access, saveMode, column);
    if (sheet.DoModal() != IdOk)
        return SettingsResult::Cancelled;
    ProjectSettings& settings = access.edited.settings;
    const ProjectSettings& edited = sheet.settings;
    // The window compares these itself: they are no "extra settings" in the change log.
    settings.cloudConnection = edited.cloudConnection;
    settings.sqlConnection = edited.sqlConnection;
    settings.columns = edited.columns;
    settings.userColumns = edited.userColumns;

    bool modified = Take(settings.longTermBuffer, edited.longTermBuffer);
    modified |= Take(settings.sqlTableName, edited.sqlTableName);
    modified |= Take(settings.owners, edited.owners);
    return Confirmed(modified);
}

DefaultsResult ProjectSettingsDialogs::EditDefaults(const SettingsAccess& access)
{
    ProjectDefaultSheet sheet(access);
    if (sheet.DoModal() != IdOk)
        return {};
    ProjectSettings& settings = access.edited.settings;
    const ProjectSettings& edited = sheet.settings;
    settings.userColors = edited.userColors;

    DefaultsResult outcome;
    outcome.userCurvesModified = Take(settings.userCurves, edited.userCurves);
    for (const int number : sheet.curvesPage->deletedCurves) {
        RemoveUserCurveReferences(access.edited, number);
        outcome.userCurvesModified = true;
    }
    outcome.zeroMeasurementModified = Take(settings.zeroMeasurement.selected, edited.zeroMeasurement.selected);
    bool modified = outcome.userCurvesModified || outcome.zeroMeasurementModified;
    modified |= Take(settings.defaultPrintLayouts, edited.defaultPrintLayouts);
    modified |= Take(settings.onlineLayout, edited.onlineLayout);
    modified |= Take(settings.offlineLayout, edited.offlineLayout);
    modified |= Take(settings.presetTimes, edited.presetTimes);
    modified |= Take(settings.tripLines, edited.tripLines);
    outcome.result = Confirmed(modified);
    return outcome;
}

SettingsResult ProjectSettingsDialogs::EditChannelAlarms(const SettingsAccess& access, Channel& channel)
{
    ChannelAlarmDialog dialog(access.edited, channel.settings, !access.mayEditBase);
    if (dialog.DoModal() != IdOk)
        return SettingsResult::Cancelled;
    StoreAlarmLevels(channel, access.edited, dialog.levels);
    channel.settings.alarmAnalogOutputs = dialog.alarmAnalogOutputs;
    return SettingsResult::Modified;
}

std::optional<AlarmBlockChanges> ProjectSettingsDialogs::AskAlarmValues(const SettingsAccess& access)
{
    DialogSetAlarmValues dialog(access.edited);
    return dialog.DoModal() == IdOk ? std::optional(dialog.changes) : std::nullopt;
}

std::shared_ptr<void> RegisterProjectSettings()
{
    RegisterMathEditors();
    return std::make_shared<ProjectSettingsDialogs>();
}
