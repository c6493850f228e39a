#pragma once

#include "common/busy.h"

#include <cstdint>

/// `DoLongWork` for what takes as long as so many bytes of a file do: a few are not worth another thread. Call it
/// without a lock, which painting or the work may need.
void DoFileWork(std::int64_t bytes, const PromptText& caption, Flags<BusyFlag> flags, const LongWork& work);

/// Waits in the same way until the file's drive answers. False when it is silent.
bool AwaitDriveOf(const QString& path, const PromptText& caption);
