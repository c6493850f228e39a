#pragma once

#include "engine/project/dataops/copying/range_copy.h"

#include <optional>

class CProject;

/// Takes the blocks, in the order of their numbers, out of a data file and renews its index; a file that has none left
/// is deleted. With `markStart` the first valid block after them becomes the start of a recording section. A failure or
/// a crash leaves the file as it was, and so does the user who cancels, which gives nothing. Any thread but the save
/// thread; hold no lock.
std::optional<bool> RemoveBlocks(CProject& project, const QString& dataFile, const BlockSpans& blocks,
                                 bool markStart = false);
