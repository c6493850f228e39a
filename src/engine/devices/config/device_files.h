#pragma once

// Files that drivers ask for or leave in the program's folders. Called on the thread that serves the device.

#include "common/text.h"

#include <QString>

/// Drivers dump each complete reply under this trace category.
inline constexpr int ReplyDumpTraceCategory = 21;

/// While the category is on, writes the first `count` bytes of the scan buffer to "<device name>.bin" in the log
/// folder.
void DumpDeviceBufferToFile(int index, int count, int category = ReplyDumpTraceCategory);

/// The setup file that the device is locked to, or else one that the user picks; empty when cancelled.
/// A locked one that is missing is shown, and the result empty, too.
/// `patternSuffix` offers further files, as in ";*.txt".
QString SelectDeviceSetupFile(int index, Text title, const QString& patternSuffix = {});
