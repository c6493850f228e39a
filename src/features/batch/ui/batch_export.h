#pragma once

#include "features/batch/database/batch_file_info.h"

#include <vector>

/// Asks once for the export settings and a folder, and writes the data of each batch into a file of its name.
/// GUI thread.
void ExportBatches(const std::vector<BatchFileInfo>& records);
