#pragma once

#include <QString>
#include <QStringList>

namespace platform {

/// Where the system is to mount a drive and has not. Any thread; asks no drive.
QStringList GetMissingMountPoints();

/// The path without links, as far as it exists; empty when its drive does not answer.
QString ResolveLinks(const QString& path);

} // namespace platform
