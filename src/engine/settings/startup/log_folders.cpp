#include "engine/settings/startup/log_folders.h"

#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "engine/audit/audit_trail.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

QString ChooseLoggingFolder()
{
    const ProgramFolders folders = GetProgramFolders();
    const bool isWorkFolder = WithoutTrailingSeparator(ApplyPathSubstitutions(folders.logging))
                                  .compare(WithoutTrailingSeparator(folders.work), Qt::CaseInsensitive) == 0;
    if (!folders.logging.isEmpty() && !isWorkFolder)
        return folders.logging;
    return Startup()->loggingFolder.isEmpty() ? JoinPath(folders.work, "Systemlogs") : Startup()->loggingFolder;
}

} // namespace

void SetupSystemLogFolder()
{
    const QString folder = ChooseLoggingFolder();
    EnsureDirectoryExists(folder);
    SetLogFiles(folder, "zelk");
    CheckLogFiles();
}

void InitLogFolders()
{
    const UserFileSettings userFile = Settings()->userFile;
    const bool shared = userFile.useSharedFolder && !userFile.sharedFolder.isEmpty();
    const QString folder =
        JoinPath(shared ? userFile.sharedFolder : GetProgramPath(ProgramPath::LogFilesFolder), "AuditTrail");
    EnsureDirectoryExists(folder);
    TheAuditTrail().SetFolder(folder);
}
