#pragma once

#include "engine/project/dataops/copying/range_copy.h"

class CProject;

/// Takes the blocks out of a data file and renews its index; a file that has none left is deleted. With `markStart`
/// the first valid block after them becomes the start of a recording section. A failure or a crash leaves the file as
/// it was. Any thread but the save thread.
bool RemoveBlocks(CProject& project, const QString& dataFile, BlockSpan blocks, bool markStart = false);
