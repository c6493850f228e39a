#include "common/files/folders.h"

#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/lost_drives.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "platform/file_system.h"
#include "platform/path_mapper.h"

#include <QDir>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QSet>

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

constexpr char AllFiles[] = "*.*";

std::mutex tempDirectoryMutex;

QString& TempDirectory()
{
    static QString folder;
    return folder;
}

std::vector<platform::FileStatus> Entries(const QString& folder, const QString& pattern)
{
    return platform::ListFolder(folder, pattern).value_or(std::vector<platform::FileStatus>());
}

/// Walks the folders below one folder, each once, so that a link to a parent cannot trap it.
class SubfolderSearch {
public:
    SubfolderSearch(const QString& pattern, std::vector<FoundFile>& finds) : m_pattern(pattern), m_finds(finds) {}

    void Search(const QString& top)
    {
        Enter(top);
        SearchBelow(top);
    }

private:
    bool Enter(const QString& folder)
    {
        const qsizetype before = m_visited.size();
        m_visited.insert(QFileInfo(platform::MapPath(folder)).canonicalFilePath());
        return m_visited.size() > before;
    }

    void SearchBelow(const QString& parent)
    {
        for (const platform::FileStatus& subfolder : Entries(parent, AllFiles)) {
            const QString folder = JoinPath(parent, subfolder.name);
            if (!subfolder.isFolder || !Enter(folder))
                continue;
            SearchBelow(folder);
            for (const platform::FileStatus& entry : Entries(folder, m_pattern)) {
                if (!entry.isFolder)
                    m_finds.push_back({JoinPath(folder, entry.name), entry.modifiedUtcMilliseconds});
            }
        }
    }

    QString m_pattern;
    std::vector<FoundFile>& m_finds;
    QSet<QString> m_visited;
};

std::vector<FoundFile> StillExisting(const QStringList& list)
{
    std::vector<FoundFile> existing;
    for (const QString& path : list) {
        if (const auto status = platform::FindFirstFile(ApplyPathSubstitutions(path)))
            existing.push_back({path, status->modifiedUtcMilliseconds});
    }
    return existing;
}

/// Puts each addition before the first of the known entries that comes after it; those keep their order.
QStringList Merge(const std::vector<FoundFile>& known, std::vector<FoundFile> additions, FileSort sort)
{
    const auto before = [sort](const FoundFile& a, const FoundFile& b) {
        if (sort == FileSort::ByName)
            return a.path.compare(b.path, Qt::CaseInsensitive) < 0;
        return sort == FileSort::OldestFirst && a.modified < b.modified;
    };
    std::ranges::stable_sort(additions, before);
    QStringList merged;
    auto next = additions.cbegin();
    for (const FoundFile& entry : known) {
        for (; next != additions.cend() && before(*next, entry); ++next)
            merged.append(next->path);
        merged.append(entry.path);
    }
    for (; next != additions.cend(); ++next)
        merged.append(next->path);
    return merged;
}

/// Drive and folder; empty for a bare name.
QString FolderOf(const QString& path)
{
    return path.chopped(GetFileNameOfPath(path).size());
}

} // namespace

FileResult ChangeCurrentDirectory(const QString& path)
{
    return platform::SetCurrentFolder(ApplyPathSubstitutions(path)) ? FILE_OK : FILE_NO_DIRECTORY;
}

QString MakeAbsolutePath(const QString& path)
{
    if (path.contains(':') || path.contains(u"\\\\") || (!path.isEmpty() && IsPathSeparator(path.front())))
        return path;
    return JoinPath(platform::CurrentFolder(), path);
}

bool EnsureDirectoryExists(const QString& path, bool pathHasFileName)
{
    const QString real = ApplyPathSubstitutions(path);
    const QString folder = pathHasFileName ? FolderOf(real) : real;
    if (folder.isEmpty())
        return pathHasFileName;
    // Made below a drive that is yet to be mounted, it would hide what is written there, and count as a sign that no
    // drive is needed.
    return IsDirectory(folder) || (!HasUnmountedDrive(folder) && platform::CreateFolders(folder));
}

void DeleteAllFilesInDirectory(const QString& folder)
{
    const QString real = ApplyPathSubstitutions(folder);
    for (const platform::FileStatus& entry : Entries(real, AllFiles)) {
        if (!entry.isFolder)
            platform::DeleteFile(JoinPath(real, entry.name));
    }
}

double GetFreeDiskSpace(const QString& folder)
{
    const auto space = platform::GetDiskSpace(WithTrailingSeparator(ApplyPathSubstitutions(folder)));
    return space ? static_cast<double>(space->available) : 0;
}

bool TestDirectoryWritable(const QString& folder, const QString& fileName)
{
    return OpenFileShared(JoinPath(folder, fileName.isEmpty() ? "##writetest.xxx" : fileName), OpenMode::Write)
        .IsOpen();
}

QString GetTempDirectory()
{
    const std::scoped_lock lock(tempDirectoryMutex);
    return WithTrailingSeparator(TempDirectory().isEmpty() ? QDir::tempPath() : TempDirectory());
}

void SetTempDirectory(const QString& folder)
{
    const std::scoped_lock lock(tempDirectoryMutex);
    TempDirectory() = folder;
}

QString MakeTempFileName()
{
    constexpr unsigned Numbers = 0xFFFF;
    const unsigned first = QRandomGenerator::global()->bounded(Numbers);
    for (unsigned i = 0; i < Numbers; ++i) {
        const QString path = GetTempDirectory() + Format("ZEL%X.TMP", (first + i) % Numbers + 1);
        if (OpenFileShared(path, OpenMode::CreateNew))
            return path;
        if (platform::LastFileError() != platform::FileError::AlreadyExists)
            break;
    }
    return {};
}

QString MakeTempFileNameWithExt(const QString& extension)
{
    constexpr int Attempts = 100;
    for (int attempt = 0; attempt < Attempts; ++attempt) {
        const QString reserved = MakeTempFileName();
        if (reserved.isEmpty())
            break;
        RemoveFile(reserved);
        const QString path = ReplaceFileExtension(reserved, extension);
        if (!FileExists(path))
            return path;
    }
    return {};
}

int GetSpecificFiles(QStringList& list, const QString& folder, const QString& pattern, const FileSearch& search)
{
    if (search.clear)
        list.clear();
    const QString top = WithTrailingSeparator(MakeAbsolutePath(ApplyPathSubstitutions(folder)));
    if (!platform::SetCurrentFolder(top)) {
        WriteTraceText(Format("GetSpecificFiles Error: %d: %s", platform::LastErrorCode(), top));
        return 0;
    }

    std::vector<FoundFile> known = StillExisting(list);
    if (search.recurse)
        SubfolderSearch(pattern, known).Search(top);
    std::vector<FoundFile> additions;
    for (const platform::FileStatus& entry : Entries(top, pattern)) {
        if (entry.isFolder == search.foldersOnly)
            additions.push_back({top + entry.name, entry.modifiedUtcMilliseconds});
    }
    list = Merge(known, std::move(additions), search.sort);
    return static_cast<int>(list.size());
}

std::vector<FoundFile> ListFiles(const QString& folder, const QString& pattern, bool recurse)
{
    const QString top = WithTrailingSeparator(MakeAbsolutePath(ApplyPathSubstitutions(folder)));
    std::vector<FoundFile> files;
    if (recurse)
        SubfolderSearch(pattern, files).Search(top);
    for (const platform::FileStatus& entry : Entries(top, pattern)) {
        if (!entry.isFolder)
            files.push_back({top + entry.name, entry.modifiedUtcMilliseconds});
    }
    return files;
}

int GetFilesByPattern(QStringList& list, const QString& pathPattern, const FileSearch& search)
{
    return GetSpecificFiles(list, FolderOf(pathPattern), GetFileNameOfPath(pathPattern), search);
}
