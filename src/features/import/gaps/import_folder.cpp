#include "features/import/gaps/import_folder.h"

#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/time/waits.h"
#include "engine/settings/program/settings.h"
#include "platform/path_mapper.h"

#include <QFileInfo>

#include <algorithm>

namespace {

constexpr double FirstRestSeconds = 10;
constexpr double LaterRestSeconds = 60;
constexpr int MostChanges = 31;
constexpr int StopCheckMilliseconds = 250;

/// As `ListFiles` begins its paths.
QString Spelled(const QString& folder)
{
    return WithTrailingSeparator(MakeAbsolutePath(ApplyPathSubstitutions(folder)));
}

/// Where the path really leads; empty when that does not exist.
QString Resolved(const QString& path)
{
    return QFileInfo(platform::MapPath(path)).canonicalFilePath();
}

std::vector<std::int64_t> SizesOf(const QStringList& files)
{
    std::vector<std::int64_t> sizes;
    for (const QString& file : files)
        sizes.push_back(GetFileSize64(file));
    return sizes;
}

} // namespace

QStringList ListImportFolder()
{
    const GapFillingSettings settings = Settings()->gapFilling;
    const QString top = Spelled(settings.importFolder);
    // An empty name would mean the current folder, whose files would all be moved away.
    if (settings.importFolder.isEmpty() || !IsDirectory(top)) {
        WriteTraceText(Format("GetSpecificFiles Error: %d: %s", platform::LastErrorCode(), top));
        return {};
    }
    const QString realTop = Resolved(top) + '/';
    const QString realBackup = Resolved(Spelled(settings.backupFolder)) + '/';
    const bool holdsBackup = realBackup.startsWith(realTop);

    std::vector<FoundFile> found = ListFiles(top, "*.*", true);
    std::ranges::stable_sort(found, {}, &FoundFile::modified);
    QStringList files;
    for (const FoundFile& file : found) {
        const QString real = Resolved(file.path);
        if (real == realTop + file.path.mid(top.size()).replace(u'\\', u'/') && QFileInfo(real).isFile() &&
            !(holdsBackup && realBackup != realTop && real.startsWith(realBackup)))
            files += file.path;
    }
    return files;
}

bool WaitUntilFilesRest(const QStringList& files, const std::stop_token& stop)
{
    std::vector<std::int64_t> sizes = SizesOf(files);
    for (int changes = 0; changes < MostChanges; ++changes) {
        if (WaitUntil([&stop] { return stop.stop_requested(); }, changes == 0 ? FirstRestSeconds : LaterRestSeconds,
                      StopCheckMilliseconds))
            return false;
        const std::vector<std::int64_t> before = std::exchange(sizes, SizesOf(files));
        if (before == sizes)
            return true;
    }
    return false;
}

void MoveToBackupFolder(const QString& file)
{
    const GapFillingSettings settings = Settings()->gapFilling;
    const QString top = Spelled(settings.importFolder);
    const QString name = file.startsWith(top, Qt::CaseInsensitive) ? file.mid(top.size()) : GetFileNameOfPath(file);
    const QString destination = Spelled(settings.backupFolder) + name;
    if (settings.backupFolder.isEmpty() || !EnsureDirectoryExists(destination, true) ||
        !MoveFileWithTimestamp(file, destination))
        WriteTrace(destination, "Cannot move file to");
}
