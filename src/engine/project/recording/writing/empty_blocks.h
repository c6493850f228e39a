#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <cstdint>

class CProject;

/// Writes a block without values for every saving interval after `start` and before `end`: with position 0 as a new
/// file, else into the existing one at that byte. The index follows. A failure leaves the file as it was.
///
/// The file is replaced: close it before, and open it again afterwards. Any thread but the save thread's.
bool WriteEmptyBlocks(CProject& project, const QString& dataFile, TimeValue start, TimeValue end,
                      std::int64_t position = 0);
