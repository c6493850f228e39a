#pragma once

#include "platform/atomic_file.h"

#include <QByteArrayView>
#include <QString>

#include <optional>

/// Puts the backup in the place of the damaged file, and gives the name under which that one is kept beside it.
/// Nothing, and all is as it was, when either cannot be written. Any thread.
std::optional<QString> ReplaceDamagedFile(const QString& path, QByteArrayView backup,
                                          platform::FileAccess access = platform::FileAccess::Keep);
