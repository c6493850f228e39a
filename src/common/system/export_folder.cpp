#include "common/system/export_folder.h"

#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"

QString InExportFolder(const QString& file)
{
    const PathParts parts = SplitPath(ApplyPathSubstitutions(file));
    const bool isBareName = !file.isEmpty() && parts.drive.isEmpty() && parts.folder.isEmpty();
    return isBareName ? JoinPath(GetProgramFolders().exports, file) : file;
}
