#include "engine/settings/files/program_files.h"

#include "common/files/containment.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"
#include "engine/audit/audit_trail.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_file.h"

#include <QFileInfo>

namespace {

/// Without links; a file that does not exist yet stays where it would be.
QString RealPath(const QString& path)
{
    const QFileInfo file(ToNativePath(path));
    return file.exists() ? file.canonicalFilePath()
                         : JoinPath(QFileInfo(file.absolutePath()).canonicalFilePath(), file.fileName());
}

bool HoldsSettings(const QString& name)
{
    return name.startsWith(u'#') || name.endsWith(u".cfg", Qt::CaseInsensitive) ||
           name.endsWith(u".inf", Qt::CaseInsensitive);
}

} // namespace

bool IsProgramFile(const QString& path)
{
    const QString file = RealPath(path);
    const QFileInfo place(file);
    const auto isDirectlyIn = [&](const QString& folder) { return place.absolutePath() == RealPath(folder); };
    const auto isBelow = [&](const QString& folder) {
        return !folder.isEmpty() && LiesInFolder(file, RealPath(folder));
    };
    const QString keyFile = Startup()->keyFile;
    return (HoldsSettings(place.fileName()) &&
            (isDirectlyIn(GetProgramFolders().work) || isDirectlyIn(GetFileDirectory(UserFilePath())))) ||
           isBelow(GetProgramPath(ProgramPath::LogFilesFolder)) || isBelow(TheAuditTrail().Folder()) ||
           (!keyFile.isEmpty() && file == RealPath(keyFile));
}
