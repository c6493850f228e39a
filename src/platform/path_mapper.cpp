#include "platform/path_mapper.h"

#include "platform/drive_calls.h"
#include "platform/file_error.h"
#include "platform/file_system.h"
#include "platform/native_names.h"

#include <QDir>
#include <QFile>
#include <QStandardPaths>

#include <cerrno>
#include <mutex>

#include <sys/stat.h>

namespace platform {
namespace {

constexpr qsizetype DriveLength = 2;

std::mutex currentFolderMutex;

QString& CurrentFolderValue()
{
    static QString folder = QDir::currentPath();
    return folder;
}

bool Exists(const QString& nativePath)
{
    struct stat status;
    return lstat(QFile::encodeName(nativePath).constData(), &status) == 0;
}

bool HasDriveLetter(const QString& path)
{
    return path.size() >= DriveLength && path[1] == ':' && path[0].toLower() >= 'a' && path[0].toLower() <= 'z';
}

bool NamesServer(const QString& path)
{
    return path.startsWith(u"\\\\");
}

/// ".." is resolved by the text alone and never leaves the root.
QStringList SplitNames(QString path)
{
    QStringList names;
    for (const QString& name : path.replace('\\', '/').split('/', Qt::SkipEmptyParts)) {
        if (name == u"..") {
            if (!names.isEmpty())
                names.removeLast();
        } else if (name != u".") {
            names.append(name);
        }
    }
    return names;
}

QString AsWritten(const QString& folder, const QStringList& names)
{
    return names.isEmpty() && !folder.isEmpty() ? folder : folder + '/' + names.join('/');
}

/// Of several spellings the first in sorted order, so that the choice does not change from call to call.
std::optional<QString> FindSpellingAmong(const QStringList& entries, const QString& name)
{
    std::optional<QString> found;
    for (const QString& entry : entries) {
        if (entry == name)
            return name;
        if (entry.compare(name, Qt::CaseInsensitive) == 0 && (!found || entry < *found))
            found = entry;
    }
    return found;
}

struct SpelledPath {
    QString path;
    bool isThere = true;
};

SpelledPath InOtherCase(const QString& folder, const QStringList& names)
{
    if (names.isEmpty())
        return {folder};
    // Mostly only the last name is spelled differently, and a slow drive need not be asked for the others.
    const QString upper = names.size() > 1 ? AsWritten(folder, names.first(names.size() - 1)) : folder;
    if (const auto entries = ReadFolderNames(QFile::encodeName(upper + '/'))) {
        const std::optional<QString> spelling = FindSpellingAmong(*entries, names.last());
        return {upper + '/' + spelling.value_or(names.last()), spelling.has_value()};
    }
    QString path = folder;
    for (const QString& name : names)
        path += '/' + FindSpelling(path, name).value_or(name);
    return {path};
}

QString Resolve(const QString& folder, const QStringList& names)
{
    const QString asWritten = AsWritten(folder, names);
    return Exists(asWritten) ? asWritten : InOtherCase(folder, names).path;
}

struct WrittenPath {
    QString root;
    QStringList names;
};

WrittenPath Read(const QString& path)
{
    if (HasDriveLetter(path))
        return {DriveRootOf(path), SplitNames(path.mid(DriveLength))};
    if (NamesServer(path))
        return {DrivesFolder() + "/unc", SplitNames(path)};
    const bool isAbsolute = path.startsWith('/') || path.startsWith('\\');
    return {{}, SplitNames(isAbsolute ? path : CurrentFolder() + '/' + path)};
}

void MakeDriveC(const QString& path, const QString& root)
{
    if (HasDriveLetter(path) && path[0].toLower() == 'c' && !Exists(root))
        QDir().mkpath(root);
}

bool MatchesWildcards(QStringView name, QStringView pattern)
{
    qsizetype inName = 0;
    qsizetype inPattern = 0;
    qsizetype afterStar = -1;
    qsizetype starEnd = 0;
    while (inName < name.size()) {
        const QChar wanted = inPattern < pattern.size() ? pattern[inPattern] : QChar();
        if (wanted == '*') {
            afterStar = ++inPattern;
            starEnd = inName;
        } else if (wanted == '?' || wanted.toCaseFolded() == name[inName].toCaseFolded()) {
            ++inPattern;
            ++inName;
        } else if (afterStar >= 0) {
            inPattern = afterStar;
            inName = ++starEnd;
        } else {
            return false;
        }
    }
    return pattern.mid(inPattern).count('*') == pattern.size() - inPattern;
}

} // namespace

SpelledName NameInOtherCase(const QString& path)
{
    const auto [root, names] = Read(path);
    MakeDriveC(path, root);
    const SpelledPath found = InOtherCase(root, names);
    return {QFile::encodeName(found.path), found.isThere};
}

std::optional<QString> FindSpelling(const QString& folder, const QString& name)
{
    if (Exists(folder + '/' + name))
        return name;
    return FindSpellingAmong(ReadFolderNames(QFile::encodeName(folder + '/')).value_or(QStringList()), name);
}

QString PathAsWritten(const QString& path)
{
    const auto [root, names] = Read(path);
    return AsWritten(root, names);
}

QString MapPath(const QString& path)
{
    if (path.isEmpty() || path.contains(QChar::Null))
        return {};
    const auto resolve = [path] {
        const auto [root, names] = Read(path);
        MakeDriveC(path, root);
        return Resolve(root, names);
    };
    Drive* const drive = FindDrive(path);
    return drive ? CallDrive(drive, resolve, PathAsWritten(path)) : resolve();
}

QString DrivesFolder()
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/zelk/drives";
}

QString DriveRootOf(const QString& path)
{
    if (HasDriveLetter(path))
        return DrivesFolder() + '/' + path[0].toLower();
    if (NamesServer(path))
        return Resolve(DrivesFolder() + "/unc", SplitNames(path).mid(0, 1));
    return {};
}

QString CurrentFolder()
{
    const std::scoped_lock lock(currentFolderMutex);
    return CurrentFolderValue();
}

bool SetCurrentFolder(const QString& path)
{
    const QString folder = MapPath(path);
    const auto status = GetFileStatus(folder);
    if (!status || !status->isFolder)
        return FailWith(ENOENT, FileError::PathNotFound);
    const std::scoped_lock lock(currentFolderMutex);
    CurrentFolderValue() = folder;
    return true;
}

bool MatchesFilePattern(QStringView name, QStringView pattern)
{
    constexpr QStringView AnyExtension = u".*";
    return MatchesWildcards(name, pattern) ||
           (pattern.endsWith(AnyExtension) && MatchesWildcards(name, pattern.chopped(AnyExtension.size())));
}

} // namespace platform
