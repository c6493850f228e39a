#include "features/remote/peer_scripts.h"

#include "common/files/path_substitutions.h"
#include "common/system/program_folders.h"
#include "engine/project/model/project.h"
#include "features/remote/wire/peer_path.h"

namespace {

QStringList ScriptsOf(const CProject& project)
{
    QStringList files;
    for (const ScriptEventEntry& event : project.settings.automation.scripts.events)
        files += event.file;
    for (const AlarmActionInfo& action : project.settings.alarms.actions) {
        if (action.type == ALARM_ACTION_SCRIPT)
            files += action.text;
    }
    for (const SWItemInfo& item : project.settings.screens.items) {
        for (const SWActionInfo& action : item.actions) {
            if (action.ButtonKind() == SWButtonAction::Script)
                files += action.names.mid(0, 1);
        }
    }
    return files;
}

} // namespace

std::optional<QString> PeerScriptPath(const QString& file, const CProject* project)
{
    if (file.isEmpty())
        return std::nullopt;
    if (project && ScriptsOf(*project).contains(file))
        return file;
    const QString folder = GetProgramFolders().scripts;
    const QString path = ApplyPathSubstitutions(file);
    if (!IsAbsolutePeerPath(path))
        return PeerPathBelow(folder, path);
    return LiesInFolder(path, folder) ? std::optional(path) : std::nullopt;
}
