#pragma once

#include "common/busy.h"
#include "common/files/lost_drives.h"

#include <cstdint>

/// `DoLongWork` for what takes as long as so many bytes of a file do: a few are not worth another thread. Call it
/// without a lock, which painting or the work may need.
void DoFileWork(std::int64_t bytes, const PromptText& caption, Flags<BusyFlag> flags, const LongWork& work);

/// As `AskDriveOf`, and then waits in the same way until a drive that is late answers or is given up.
DriveAnswer AwaitDriveOf(const QString& path, const PromptText& caption, Flags<BusyFlag> flags = {});
