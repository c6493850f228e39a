#pragma once

#include "common/files/containment.h"

#include <QString>

#include <optional>

// The paths that a peer names. Any thread.

/// It has a drive, two leading backslashes or a leading '/'.
bool IsAbsolutePeerPath(const QString& path);

/// The name joined to the folder; nothing when it is absolute or leaves the folder.
std::optional<QString> PeerPathBelow(const QString& folder, const QString& name);

/// An absolute path as it is; any other lies below the projects folder and may not leave it.
std::optional<QString> PeerPath(const QString& path);
/// The same for a project file, which ends in ".pro".
std::optional<QString> PeerProjectPath(const QString& path);
