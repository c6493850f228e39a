#pragma once

#include <QString>

/// Whether the path is the folder or lies below it, after macros and ".." are resolved. An empty folder holds nothing,
/// and no folder a path with wildcards or control characters. Any thread.
bool LiesInFolder(const QString& path, const QString& folder);
