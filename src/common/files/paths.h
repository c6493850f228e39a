#pragma once

#include <QString>

// Text operations on paths. Pure: none touches the file system. Both `\` and `/` count as separators; where one has
// to be added it is the kind that the path used last, and `\` for a path without any.

bool IsPathSeparator(QChar character);

/// Adds the separator unless the text ends with it, then `addition`. For paths use JoinPath.
void AppendWithSeparator(QString& text, const QString& addition, const QString& separator);
/// An empty folder still gets the separator.
QString JoinPath(const QString& folder, const QString& name);
QString WithTrailingSeparator(const QString& folder);
/// Removes one separator.
QString WithoutTrailingSeparator(const QString& folder);

/// The part after the last '.', even when a `\` follows it. A dot before a `/` belongs to a folder and does not count.
QString GetFileExtension(const QString& path);
/// Cut at that dot.
[[nodiscard]] QString RemoveFileExtension(const QString& path);
/// The extension may be given with or without its dot.
[[nodiscard]] QString ReplaceFileExtension(const QString& path, const QString& extension);
/// Adds the extension, given with its dot, unless the path ends in it. In "Line 2.1" the dot belongs to the name.
[[nodiscard]] QString WithFileExtension(const QString& path, const QString& extension);
[[nodiscard]] QString ReplaceFileDirectory(const QString& path, const QString& folder);
/// Upper-cases the path and replaces `oldPrefix` in it by the folder, or the whole folder part when it is not there.
[[nodiscard]] QString ReplaceDirectoryPrefix(const QString& path, const QString& oldPrefix, const QString& folder);
/// Keeps the folder, and the extension when the new name has none.
[[nodiscard]] QString ReplaceFileName(const QString& path, const QString& newName);
/// Replaces within the name and keeps the extension. A path without folder stays unchanged.
[[nodiscard]] QString ReplaceInFileName(const QString& path, const QString& find, const QString& replacement);
/// data.txt becomes data[index].txt; with `continueExisting` data[3].txt becomes data[4].txt.
[[nodiscard]] QString SetBracketIndex(const QString& name, int index, bool continueExisting = false);
/// Replaces forbidden characters, and every dot but the last, by '_'. Separators stay, so a whole path may be given;
/// the folders of one that begins with `/` keep their dots.
[[nodiscard]] QString MakeValidFileName(const QString& name);

struct PathParts {
    QString drive;  ///< "C:" or "\\server"
    QString folder; ///< with its leading and trailing separator
    QString name;
    QString extension; ///< with its dot
};

PathParts SplitPath(const QString& path);
/// Name and extension.
QString GetFileNameOfPath(const QString& path);
QString GetFileBaseName(const QString& path);
/// With its dot.
QString GetPathExtension(const QString& path);
/// Drive and folder, always ending with a separator.
QString GetFileDirectory(const QString& path);

/// True when a share or folder name of the path ends in '$'.
bool IsHiddenSharePath(const QString& path);
