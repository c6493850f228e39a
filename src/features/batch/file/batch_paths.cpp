#include "features/batch/file/batch_paths.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/strings/string_helpers.h"
#include "engine/project/file/file_names.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/code_page.h"

#include <QDir>
#include <QRegularExpression>
#include <QUuid>

#include <algorithm>

namespace {

constexpr int MaxTitleLength = 100;

bool LiesInside(const QString& path, const QString& folder)
{
    const auto plain = [](const QString& name) { return QDir::cleanPath(ToNativePath(name)); };
    return plain(path).startsWith(plain(folder) + u'/');
}

} // namespace

QString MakeBatchFileTitle(const QString& name)
{
    static const QRegularExpression unfit(R"([\x00-\x1F/\\:*?"<>|]|(?<=\()\$)");
    // By way of the code page, in which the name is stored.
    const QString title = FromCodePage(ToCodePage(name)).replace(unfit, "_").trimmed().left(MaxTitleLength);
    return title.isEmpty() ? QStringLiteral("_") : title;
}

QString MakeBatchFilePath(const QString& folder, const QString& name)
{
    const bool isProjectName = name.endsWith(ProjectFileExtension, Qt::CaseInsensitive);
    return JoinPath(folder, MakeBatchFileTitle(isProjectName ? RemoveFileExtension(name) : name) + BatchFileExtension);
}

QString ConfineBatchFilePath(const QString& folder, const QString& wanted)
{
    const QString name = GetFileNameOfPath(wanted);
    const bool staysInside = std::ranges::any_of(wanted, IsPathSeparator) && LiesInside(wanted, folder);
    QString title = MakeBatchFileTitle(name);
    // Readers know a batch file by its extension.
    if (!title.endsWith(BatchFileExtension, Qt::CaseInsensitive))
        title += ".BAF";
    return staysInside ? wanted.chopped(name.size()) + title : JoinPath(folder, title);
}

QString MakeNumberedFileName(const QString& path)
{
    QString free = path;
    for (int number = 2; FileExists(free); ++number)
        free = SetBracketIndex(path, number);
    return free;
}

QString ReplaceBatchRoot(const QString& path)
{
    const BatchSettings settings = Settings()->batch;
    QString replaced = path;
    ReplaceNoCase(replaced, settings.originalPath, settings.replacementPath, false);
    return replaced;
}

QString FindBatchFile(const QString& storedPath)
{
    QStringList places{storedPath, ReplaceBatchRoot(storedPath)};
    if (const QString folder = Startup()->batchPath; !folder.isEmpty())
        places += JoinPath(folder, GetFileNameOfPath(storedPath));
    const auto found = std::ranges::find_if(places, [](const QString& path) { return GetFileSize64(path) > 0; });
    return found == places.end() ? QString() : *found;
}

QString MakeTemporaryProjectFile()
{
    const QString path = GetTempDirectory() + "BAT" + QUuid::createUuid().toString(QUuid::Id128) + ProjectFileExtension;
    return OpenFileShared(path, OpenMode::CreateNew) ? path : QString();
}
