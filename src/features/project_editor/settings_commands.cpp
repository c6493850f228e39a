#include "features/project_editor/settings_commands.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/hooks/script_host.h"
#include "engine/project/scan/time_base.h"
#include "engine/project/scripts/project_scripts.h"

#include <algorithm>

namespace {

constexpr char BatchDatabaseExtension[] = ".bdb";

SettingsDialogs& Dialogs()
{
    return Connected<SettingsDialogs>();
}

/// True unless the dialog was cancelled.
bool Note(ConfigSession& session, SettingsResult result, ChangeMark area)
{
    if (result == SettingsResult::Modified)
        MarkChanged(session, area);
    return result != SettingsResult::Cancelled;
}

bool HasSameScripts(const ScriptSettings& a, const ScriptSettings& b)
{
    const auto isSame = [](const ScriptEventEntry& x, const ScriptEventEntry& y) {
        return x.enabled == y.enabled && x.file == y.file && x.mode == y.mode;
    };
    return std::ranges::equal(a.events, b.events, isSame) && a.scanCallInterval == b.scanCallInterval &&
           a.leadTime == b.leadTime && a.buttonText == b.buttonText && a.schedule.Format() == b.schedule.Format();
}

} // namespace

void MarkChanged(ConfigSession& session, ChangeMark area)
{
    session.editProject->edit.changeMarks.Set(area);
    session.SetModified();
}

void EditPaths(ConfigSession& session)
{
    const ProjectSettings& settings = session.editProject->settings;
    const auto mathFiles = [&] { return std::pair(settings.functionFile, settings.polynomialFile); };
    const auto secondCopy = [&] { return std::pair(settings.secondCopy.enabled, settings.secondCopy.path); };
    const auto formerMathFiles = mathFiles();
    const auto formerSecondCopy = secondCopy();
    Dialogs().EditPaths(session.Access());
    session.mathModified |= mathFiles() != formerMathFiles;
    if (mathFiles() != formerMathFiles || secondCopy() != formerSecondCopy)
        session.SetModified();
}

void EditAutoFile(ConfigSession& session)
{
    QString& database = session.editProject->settings.electronicRecords.database;
    if (Note(session, Dialogs().EditAutoFile(session.Access()), ChangeMark::AutoFile) && !database.isEmpty())
        database = WithFileExtension(database.trimmed(), BatchDatabaseExtension);
}

void EditDataReduction(ConfigSession& session)
{
    if (Note(session, Dialogs().EditDataReduction(session.Access()), ChangeMark::DataReduction))
        SetReductionTimeBase(*session.editProject);
}

void EditAutoTimes(ConfigSession& session)
{
    UpdateDigitalInputList();
    Note(session, Dialogs().EditAutoTimes(session.Access()), ChangeMark::TimeControl);
}

void EditAlarmSettings(ConfigSession& session)
{
    const QStringList& lines = session.editProject->edit.pendingChangeLines;
    const qsizetype formerLines = lines.size();
    if (Dialogs().EditAlarmSettings(session.Access()) == SettingsResult::Modified || lines.size() != formerLines)
        session.SetModified();
}

void EditExtras(ConfigSession& session, std::optional<ConfigColumn> column)
{
    const ProjectSettings& settings = session.editProject->settings;
    const ProjectSettings former = settings;
    if (!Note(session, Dialogs().EditExtras(session.Access(), session.scan.saveMode, column), ChangeMark::Extras))
        return;
    if (settings.sqlConnection != former.sqlConnection || settings.cloudConnection != former.cloudConnection ||
        settings.owners != former.owners || settings.columns != former.columns ||
        settings.userColumns != former.userColumns)
        session.SetModified();
    for (int user = 0; user < UserColumnCount; ++user) {
        if (settings.userColumns[user].type == former.userColumns[user].type)
            continue;
        for (Channel& channel : session.Channels())
            channel.settings.userColumns[user] = {};
    }
}

void EditDefaults(ConfigSession& session)
{
    const DefaultsResult outcome = Dialogs().EditDefaults(session.Access());
    if (!Note(session, outcome.result, ChangeMark::Defaults))
        return;
    session.mathModified |= outcome.userCurvesModified;
    if (outcome.userCurvesModified)
        MarkChanged(session, ChangeMark::Defaults);
    if (outcome.zeroMeasurementModified)
        MarkChanged(session, ChangeMark::ZeroMeasurement);
}

void EditAutomation(ConfigSession& session)
{
    const ScriptSettings& scripts = session.editProject->settings.automation.scripts;
    const ScriptSettings formerScripts = scripts;
    UpdateImageExports(session);
    const auto outcome = Connected<AutomationDialogs>().EditAutomation(session.Access(), session.imageExports);
    if (!outcome)
        return;
    if (!HasSameScripts(scripts, formerScripts))
        MarkChanged(session, ChangeMark::AutomationScripts);
    if (outcome->exportModified)
        MarkChanged(session, ChangeMark::AutomationExport);
    if (outcome->printModified)
        MarkChanged(session, ChangeMark::AutomationPrint);
}

void EditChannelAlarms(ConfigSession& session, Channel& channel)
{
    if (Dialogs().EditChannelAlarms(session.Access(), channel) == SettingsResult::Modified)
        session.SetModified();
}

void RunConfigScript(ConfigSession& session, ScriptEvent event, int runValue)
{
    const ScriptEventEntry& entry = session.editProject->settings.automation.scripts[event];
    if (!entry.enabled || !MayRunScript(*session.editProject, entry.file))
        return;
    ScriptHost& host = Connected<ScriptHost>();
    host.StartScript(
        {.file = entry.file,
         .context = {
             .kind = ScriptKindOf(event), .project = session.editProject, .runValue = runValue, .awaited = true}});
    host.WaitForQueuedScripts();
}
