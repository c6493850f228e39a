#pragma once

#include <QString>

/// Turns a path as it is stored or typed into the path that the system knows. Any thread.
///
/// - Both `\` and `/` separate names.
/// - A name that does not exist as written is looked for without regard to case.
/// - A relative path starts at CurrentFolder(); the process's own working directory never changes.
/// - `D:\x` is `d/x` and `\\server\share` is `unc/server/share` below DrivesFolder(). Drive C is made when it is
///   first used; other drives and servers exist only when the administrator has put a folder or link there.
///
/// Every call in platform/ that takes a path maps it. Call MapPath only to hand a path to Qt or a library.
namespace platform {

/// An absolute native path; empty for an empty one. Names that do not exist stay as written.
QString MapPath(const QString& path);

QString DrivesFolder();

/// The native folder of the drive or server that the path names; empty when it names none.
QString DriveRootOf(const QString& path);

QString CurrentFolder();
/// False, and nothing changes, when that is no folder.
bool SetCurrentFolder(const QString& path);

/// File-name wildcards `*` and `?` without regard to case; a closing ".*" also matches a name without a dot.
bool MatchesFilePattern(QStringView name, QStringView pattern);

} // namespace platform
