#include "features/batch/file/batch_paths.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/strings/string_helpers.h"
#include "engine/project/file/file_names.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/batch/database/batch_file_info.h"
#include "features/batch/file/batch_header.h"

#include <QDir>
#include <QRegularExpression>
#include <QUuid>

#include <algorithm>

namespace {

constexpr int MaxTitleBytes = 120;

bool LiesInside(const QString& path, const QString& folder)
{
    const auto plain = [](const QString& name) { return QDir::cleanPath(ToNativePath(name)); };
    return plain(path).startsWith(plain(folder) + u'/');
}

} // namespace

QString MakeBatchName(QString name)
{
    return name.replace(AutoFileMark, u'_');
}

QString MakeBatchFileTitle(const QString& name)
{
    static const QRegularExpression unfit(R"([\x00-\x1F/\\:*?"<>|~]|(?<=\()\$)");
    QString title = QString(name).replace(unfit, "_").trimmed().left(MaxTitleBytes);
    while (title.toUtf8().size() > MaxTitleBytes)
        title.chop(1);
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

bool EnsureBatchFolder(const QString& batchPath)
{
    return !IsDriveAway(batchPath) && EnsureDirectoryExists(batchPath, true);
}

QString FindPlaceOfBatch(const QUuid& batch, const QString& path)
{
    QString place = path;
    for (int number = 2; FileExists(place); ++number) {
        if (const std::optional<BatchFileInfo> record = ReadBatchFileInfo(place); record && record->guid == batch)
            break;
        place = SetBracketIndex(path, number);
    }
    return place;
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
