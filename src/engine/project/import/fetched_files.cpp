#include "engine/project/import/fetched_files.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "engine/project/import/data_import.h"
#include "engine/project/import/texts.h"
#include "engine/settings/files/file_selection.h"

QString PathForFetchedFile(const QString& remotePath, const QString& localFolder, const QStringList& taken)
{
    const QString name = GetFileNameOfPath(remotePath);
    const qsizetype dot = name.contains(u'.') ? name.lastIndexOf(u'.') : name.size();
    for (int number = 1;; ++number) {
        QString path = localFolder;
        AppendWithSeparator(path, QString(name).insert(dot, number > 1 ? Format("_%d", number) : QString()), "/");
        if (!taken.contains(path, Qt::CaseInsensitive))
            return path;
    }
}

QString ImportFetchedFiles(const QStringList& files)
{
    const std::optional<QString> baseProject = AskImportMode();
    if (!baseProject)
        return {};
    const ImportFilesResult result = ImportFilesIntoProject({.files = files, .baseProjectPath = *baseProject});
    if (result.failed)
        ServiceMessage(text::ImportError);
    return result.path;
}
