#pragma once

#include "platform/file_error.h"

#include <QString>

#include <cstdint>
#include <optional>
#include <vector>

/// Files and folders by name. Any thread. Paths are mapped (path_mapper.h) but hold no path macros: most code wants
/// common/files/. After a failure LastFileError() tells why.
namespace platform {

struct FileStatus {
    QString name; ///< as spelled on the disk, without folder
    bool isFolder = false;
    bool isReadOnly = false;
    std::int64_t size = 0;
    std::int64_t modifiedUtcMilliseconds = 0;
};

std::optional<FileStatus> GetFileStatus(const QString& path);
/// Like GetFileStatus, but the last name may hold wildcards.
std::optional<FileStatus> FindFirstFile(const QString& pattern);
/// The matching entries without "." and "..", ordered by name without regard to case.
std::optional<std::vector<FileStatus>> ListFolder(const QString& folder, const QString& pattern);

bool DeleteFile(const QString& path);
/// Never replaces an existing target. A file may move to another file system.
bool MoveFile(const QString& from, const QString& to);
bool SetFileReadOnly(const QString& path, bool readOnly);
bool SetFileModifiedTime(const QString& path, std::int64_t utcMilliseconds);

/// Returns when what was written to the file, and with `isNew` also its name, survives a power cut.
bool SyncFile(const QString& path, bool isNew);

/// With all missing parents; true when it exists afterwards.
bool CreateFolders(const QString& folder);
/// The folder must be empty.
bool DeleteFolder(const QString& folder);

struct DiskSpace {
    std::int64_t available = 0; ///< bytes that this user may still write
    std::int64_t total = 0;
};

std::optional<DiskSpace> GetDiskSpace(const QString& folder);
/// True when the path, or the nearest folder above it that exists, lies on NFS, SMB or the like.
bool IsOnNetworkDrive(const QString& path);

/// Where the file system that the folder is on has been mounted; empty if there is no such folder.
QString GetMountPoint(const QString& folder);

} // namespace platform
