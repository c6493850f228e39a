#pragma once

#include <span>

namespace platform {

struct CrashedThread;

/// Writes the registers and stacks of the threads, and which modules lie where, into a new file for a debugger. Only
/// after a crash; allocates nothing. False when there is no complete file.
bool WriteMiniDump(const char* path, std::span<const CrashedThread> threads);

} // namespace platform
