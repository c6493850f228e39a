#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <optional>

/// Shared by the file code of this layer; of no use above it.
namespace platform {

/// The mapped path as the system calls take it.
QByteArray NativeName(const QString& path);
QByteArray ParentOf(const QByteArray& nativeName);
/// Without "." and "..", in no order. Nothing, with `errno` set, when the folder cannot be read.
std::optional<QStringList> ReadFolderNames(const QByteArray& nativeFolder);

} // namespace platform
