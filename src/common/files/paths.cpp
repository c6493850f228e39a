#include "common/files/paths.h"

#include "common/numbers/number_scanner.h"

#include <algorithm>

namespace {

constexpr QStringView ServerPrefix = u"\\\\";
constexpr qsizetype DriveColon = 1;

qsizetype LastSeparator(const QString& path)
{
    return std::max(path.lastIndexOf('\\'), path.lastIndexOf('/'));
}

/// The length of the path without its extension.
qsizetype ExtensionStart(const QString& path)
{
    const qsizetype dot = path.lastIndexOf('.');
    return dot > path.lastIndexOf('/') ? dot : path.size();
}

QString NamePart(const QString& path)
{
    return path.mid(LastSeparator(path) + 1);
}

QString FolderPart(const QString& path)
{
    return path.left(LastSeparator(path) + 1);
}

QString DottedExtension(const QString& name)
{
    return name.mid(ExtensionStart(name));
}

bool HasDriveColon(const QString& path)
{
    return path.size() > DriveColon && path[DriveColon] == ':';
}

qsizetype DriveLength(const QString& path)
{
    if (!path.startsWith(ServerPrefix))
        return HasDriveColon(path) ? DriveColon + 1 : 0;
    return std::find_if(path.begin() + ServerPrefix.size(), path.end(), IsPathSeparator) - path.begin();
}

} // namespace

bool IsPathSeparator(QChar character)
{
    return character == '\\' || character == '/';
}

void AppendWithSeparator(QString& text, const QString& addition, const QString& separator)
{
    if (separator == u"\\")
        text = WithTrailingSeparator(text);
    else if (text.right(1) != separator)
        text += separator;
    text += addition;
}

QString JoinPath(const QString& folder, const QString& name)
{
    return WithTrailingSeparator(folder) + name;
}

QString WithTrailingSeparator(const QString& folder)
{
    const qsizetype last = LastSeparator(folder);
    if (last < 0)
        return folder + '\\';
    return last == folder.size() - 1 ? folder : folder + folder[last];
}

QString WithoutTrailingSeparator(const QString& folder)
{
    return !folder.isEmpty() && IsPathSeparator(folder.back()) ? folder.chopped(1) : folder;
}

QString GetFileExtension(const QString& path)
{
    return path.mid(ExtensionStart(path) + 1);
}

QString RemoveFileExtension(const QString& path)
{
    return path.left(ExtensionStart(path));
}

QString ReplaceFileExtension(const QString& path, const QString& extension)
{
    const QString stem = RemoveFileExtension(path);
    return stem.isEmpty() || !extension.startsWith('.') ? stem + '.' + extension : stem + extension;
}

QString WithFileExtension(const QString& path, const QString& extension)
{
    return path.endsWith(extension, Qt::CaseInsensitive) ? path : path + extension;
}

QString ReplaceFileDirectory(const QString& path, const QString& folder)
{
    return JoinPath(folder, NamePart(path));
}

QString ReplaceDirectoryPrefix(const QString& path, const QString& oldPrefix, const QString& folder)
{
    QString upper = path;
    // Character by character: as a whole, a sharp s would become "SS" and name another file.
    for (QChar& character : upper)
        character = character.toUpper();
    const qsizetype position = oldPrefix.isEmpty() ? -1 : upper.indexOf(oldPrefix, 0, Qt::CaseInsensitive);
    return position < 0 ? ReplaceFileDirectory(upper, folder) : upper.replace(position, oldPrefix.size(), folder);
}

QString ReplaceFileName(const QString& path, const QString& newName)
{
    const QString renamed = FolderPart(path) + newName;
    return GetFileExtension(newName).isEmpty() ? renamed + DottedExtension(NamePart(path)) : renamed;
}

QString ReplaceInFileName(const QString& path, const QString& find, const QString& replacement)
{
    if (LastSeparator(path) < 0 || find.isEmpty())
        return path;
    const QString extension = DottedExtension(NamePart(path));
    const QString name = NamePart(path).replace(find, replacement);
    return FolderPart(path) + RemoveFileExtension(name) + extension;
}

QString SetBracketIndex(const QString& name, int index, bool continueExisting)
{
    QString stem = RemoveFileExtension(name);
    qint64 number = index;
    const qsizetype bracket = stem.lastIndexOf('[');
    if (stem.endsWith(']') && bracket >= 0) {
        int existing = -1;
        ScanNumbers(stem.mid(bracket + 1).toLatin1(), existing);
        if (continueExisting && existing >= 0)
            number = existing + qint64(1);
        stem.truncate(bracket);
    }
    return stem + '[' + QString::number(number) + ']' + DottedExtension(name);
}

QString MakeValidFileName(const QString& name)
{
    constexpr QStringView Forbidden = u"*\"<>|?:";
    // Native folders such as ".local" must survive, but ".." must not lead elsewhere.
    const qsizetype nativeFolderEnd = name.startsWith('/') && !name.contains(u"..") ? name.lastIndexOf('/') : 0;
    const qsizetype lastDot = name.lastIndexOf('.');
    QString valid = name;
    for (qsizetype i = 0; i < valid.size(); ++i) {
        if (Forbidden.contains(name[i]) || (name[i] == '.' && i != lastDot && i >= nativeFolderEnd))
            valid[i] = '_';
    }
    if (HasDriveColon(name))
        valid[DriveColon] = ':';
    return valid.trimmed();
}

PathParts SplitPath(const QString& path)
{
    const qsizetype driveLength = DriveLength(path);
    const QString rest = path.mid(driveLength);
    const QString name = NamePart(rest);
    return {path.left(driveLength), FolderPart(rest), RemoveFileExtension(name), DottedExtension(name)};
}

QString GetFileNameOfPath(const QString& path)
{
    return NamePart(path.mid(DriveLength(path)));
}

QString GetFileBaseName(const QString& path)
{
    return SplitPath(path).name;
}

QString GetPathExtension(const QString& path)
{
    return SplitPath(path).extension;
}

QString GetFileDirectory(const QString& path)
{
    const PathParts parts = SplitPath(path);
    return WithTrailingSeparator(parts.drive + parts.folder);
}

bool IsHiddenSharePath(const QString& path)
{
    const QString folder = GetFileDirectory(path);
    return folder.contains(u"$\\") || folder.contains(u"$/");
}
