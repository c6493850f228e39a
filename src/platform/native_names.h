#pragma once

#include <QByteArray>
#include <QSet>
#include <QString>
#include <QStringList>

#include <optional>

#include <sys/types.h>

/// Shared by the file code of this layer; of no use above it.
namespace platform {

/// The mapped path as the system calls take it. Within a call to the path's drive, as all that follows it.
QByteArray NativeName(const QString& path);
struct SpelledName {
    QByteArray name;
    bool isThere = true; ///< unless its folder was listed without it: one that cannot be read may hold it
};
/// The same for a file that is not there as written, so that no slow drive is asked for that again.
SpelledName NameInOtherCase(const QString& path);
/// The absolute path, but for links and the case of its names. Asks no disk.
QString PathAsWritten(const QString& path);
/// The name in the folder that differs in case alone.
std::optional<QString> FindSpelling(const QString& folder, const QString& name);
QByteArray ParentOf(const QByteArray& nativeName);
/// For what was just made: in a folder that a group shares (setgid and writable by it), the group may do with it what
/// its owner may, whatever the umask. `atLeast` holds anywhere.
void ShareNewFile(int descriptor, const QByteArray& nativeName, mode_t atLeast = 0);
/// Makes a new name in it survive a power cut. Not every file system can, and the file is in place either way.
void SyncFolder(const QByteArray& nativeFolder);
/// Without "." and "..", in no order. Nothing, with `errno` set, when the folder cannot be read. `notFiles` gets those
/// that may lead to another drive: folders and links.
std::optional<QStringList> ReadFolderNames(const QByteArray& nativeFolder, QSet<QString>* notFiles = nullptr);

} // namespace platform
