#pragma once

// The files in a logger's memory and on its cards. It waits for the open device. GUI thread.

#include "common/busy.h"
#include "drivers/kit/recorder/memory_files.h"

/// A folder for each medium that the logger has. Nothing when it fails, after a message if it says why.
std::optional<std::vector<MemoryFolder>> ListXLMemory(int index, BusyWindow& window);
