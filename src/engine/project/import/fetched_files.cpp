#include "engine/project/import/fetched_files.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "engine/project/import/data_import.h"
#include "engine/project/import/texts.h"
#include "engine/settings/files/file_selection.h"

namespace {

/// "data.x", "data_2.x" and so on.
QString NumberedPath(const QString& remotePath, const QString& localFolder, int number)
{
    const QString name = GetFileNameOfPath(remotePath);
    const qsizetype dot = name.contains(u'.') ? name.lastIndexOf(u'.') : name.size();
    QString path = localFolder;
    AppendWithSeparator(path, QString(name).insert(dot, number > 1 ? Format("_%d", number) : QString()), "/");
    return path;
}

} // namespace

QString StoreFetchedFile(const QString& remotePath, const QString& localFolder, const QStringList& fetched,
                         const std::function<bool(const QString& localPath)>& fetch)
{
    QStringList formerCopies;
    int number = 1;
    QString path = NumberedPath(remotePath, localFolder, number);
    while (fetched.contains(path, Qt::CaseInsensitive) || FileExists(path)) {
        if (!fetched.contains(path, Qt::CaseInsensitive))
            formerCopies += path;
        path = NumberedPath(remotePath, localFolder, ++number);
    }
    if (!fetch(path))
        return {};
    const QByteArray content = formerCopies.isEmpty() ? QByteArray() : ReadWholeFile(path).value_or(QByteArray());
    for (const QString& former : formerCopies) {
        const std::optional<QByteArray> old = ReadWholeFile(former);
        if (old && content.startsWith(*old) && WriteWholeFile(former, content)) {
            RemoveFile(path);
            return former;
        }
    }
    return path;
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
