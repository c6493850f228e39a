#include "common/system/program_folders.h"

#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/texts.h"
#include "common/texts.h"

#include <mutex>

namespace {

std::mutex foldersMutex;

ProgramFolders& Folders()
{
    static ProgramFolders folders;
    return folders;
}

} // namespace

ProgramFolders GetProgramFolders()
{
    const std::scoped_lock lock(foldersMutex);
    return Folders();
}

void SetProgramFolders(const ProgramFolders& folders)
{
    {
        const std::scoped_lock lock(foldersMutex);
        Folders() = folders;
    }
    RegisterPathMacros();
}

void RegisterPathMacros()
{
    const ProgramFolders folders = GetProgramFolders();
    QList<W_FileReplacementInfo> pairs = {
        {"($SCRIPTDIR)", folders.scripts},
        {"($LAYOUTDIR)", folders.layouts},
        {"($EXPORTDIR)", folders.exports},
        {"($IMPORTDIR)", folders.imports},
        {"($SETUPDIR)", folders.setups},
        {"($BATCHDIR)", folders.batches},
        {"($PROJECTDIR)", folders.projects},
        {"($MATHDIR)", folders.math},
        {"($BSDIR)", folders.batchSessions},
        {"($BDBDIR)", folders.batchDatabase},
        // Last, as the other folders may be set by them: "($WORKDIR)/Projects".
        {"($WORKDIR)", WithoutTrailingSeparator(folders.work)},
        {"($EXEDIR)", WithoutTrailingSeparator(folders.program)},
    };
    for (const W_FileReplacementInfo& pair : folders.replacements) {
        if (folders.useReplacements && !pair.from.isEmpty())
            pairs.append(pair);
    }
    SetPathSubstitutions(pairs);
}

void EnsureLocalConfigFolder()
{
    const ProgramFolders folders = GetProgramFolders();
    if (!folders.useLocalConfig || ChangeCurrentDirectory(folders.localConfig) == FILE_OK)
        return;
    if (AskQuestion(Format(text::CreateLocalConfigFolder, folders.localConfig)) != REQ_CONFIRMED)
        return;
    if (!EnsureDirectoryExists(folders.localConfig))
        ServiceMessage(text::OperationFailed);
}

QString SelectImportTextFile()
{
    return ChooseFile({.title = text::ImportAsciiFile,
                       .startFolder = GetProgramFolders().imports,
                       .description = text::AllFilesFilter,
                       .pattern = "*.*"});
}

QString SelectBatchFile()
{
    return ChooseFile({.startFolder = GetProgramFolders().batches,
                       .description = text::BatchFilesFilter,
                       .pattern = "*.baf",
                       .defaultExtension = "baf"});
}
