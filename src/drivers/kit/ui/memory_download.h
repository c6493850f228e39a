#pragma once

// Files in an instrument's memory, which the user chooses in a tree, to be copied or imported. GUI thread.

#include "common/busy.h"
#include "drivers/kit/driver_call.h"
#include "drivers/kit/recorder/memory_files.h"

#include <functional>

/// Nothing when the instrument fails, after a message if it says why.
using ListMemory = std::function<std::optional<std::vector<MemoryFolder>>(BusyWindow& window)>;
using ReceiveMemoryFile = std::function<FileTransfer(const MemoryFile& file, const QString& localPath)>;

/// The answer to `DEV_CMD_DOWNLOAD`. Both functions find the device open. The user learns of every file that fails, and
/// can cancel. The project, if one was made, is left in the block's text.
bool DownloadMemoryFiles(const DriverCall& call, const ListMemory& list, const ReceiveMemoryFile& receive);
