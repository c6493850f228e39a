#include "features/web/web_files.h"

#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/file/batch_paths.h"
#include "platform/path_mapper.h"

#include <QFileInfo>

namespace {

/// Empty for what does not exist.
QString RealPath(const QString& path)
{
    if (path.isEmpty() || path.contains(QChar::Null))
        return {};
    return QFileInfo(platform::MapPath(ApplyPathSubstitutions(path))).canonicalFilePath();
}

QString FindListedBatchFile(const QString& path)
{
    const std::shared_ptr<BatchDBManager> database = CurrentBatchDatabase();
    const auto content = database ? database->Content() : nullptr;
    const auto isIt = [&](const BatchFileInfo& record) { return record.path.compare(path, Qt::CaseInsensitive) == 0; };
    if (!content)
        return {};
    const auto found = std::ranges::find_if(content->records, isIt);
    return found == content->records.end() ? QString() : FindBatchFile(found->path);
}

} // namespace

QString ResolveFileWithin(const QString& path, const QStringList& folders)
{
    const QString file = RealPath(path);
    const bool inside = std::ranges::any_of(folders, [&](const QString& folder) {
        const QString root = RealPath(folder);
        return !root.isEmpty() && file.startsWith(WithTrailingSeparator(root));
    });
    return inside && QFileInfo(file).isFile() ? file : QString();
}

QString ResolveWebFile(const QString& path)
{
    const QString root = Settings()->web.rootFolder;
    return path.contains("..") ? QString() : ResolveFileWithin(JoinPath(root, path), {root});
}

QString ResolveWebScript(const QString& file)
{
    const QStringList folders{GetProgramFolders().scripts, Settings()->web.rootFolder};
    QString found = ResolveFileWithin(file, folders);
    for (const QString& folder : folders) {
        if (found.isEmpty())
            found = ResolveFileWithin(JoinPath(folder, file), folders);
    }
    return found;
}

QString ResolveWebBatchFile(const QString& path)
{
    const auto settings = Settings();
    const QStringList folders{GetProgramFolders().batches, Startup()->batchPath, settings->batch.replacementPath,
                              settings->folders.batchExternalStorage};
    for (const QString& place : {path, ReplaceBatchRoot(path), JoinPath(folders.front(), path)}) {
        if (const QString file = ResolveFileWithin(place, folders); !file.isEmpty())
            return file;
    }
    return FindListedBatchFile(path);
}

WebFileKind KindOfWebFile(const QString& path)
{
    const QString name = GetFileNameOfPath(path).toUpper();
    const QString extension = GetPathExtension(name);
    if (extension.contains("ASP") || GetFileBaseName(name).contains("_ASP_"))
        return WebFileKind::ScriptPage;
    return extension.contains("HTM") ? WebFileKind::Page : WebFileKind::Plain;
}

QByteArray ContentTypeOf(const QString& path)
{
    const QString extension = GetPathExtension(path).toLower();
    return extension == ".css"   ? "text/css"
           : extension == ".svg" ? "image/svg+xml"
           : extension == ".js"  ? "text/javascript"
                                 : "";
}
