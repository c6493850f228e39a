#pragma once

#include <QString>
#include <QStringList>

#include <cstdint>

namespace platform {

/// Where the system is to mount a drive and has not. Any thread; asks no drive.
QStringList GetMissingMountPoints();

/// Those of disks and drives. Asks none of them.
QStringList GetVolumes();
/// The path without links, as far as it exists; empty when its drive does not answer.
QString ResolveLinks(const QString& path);

/// Tells what is mounted where the folder is from all else that is mounted now; 0 when that is not known.
std::uint64_t GetMountId(const QString& folder);

} // namespace platform
