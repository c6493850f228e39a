#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text BatchFileMissing{1811, "Batchfile doesn´t exist:\n%s"};
inline constexpr Text BatchSessionsFilter{1871, "Batch manager sessions (*.bms)"};
inline constexpr Text SaveSession{1872, "Save session"};
inline constexpr Text CannotOpenBatchDatabase{1876, "Cannot open the batch data base!"};
inline constexpr Text CannotStartUnitProject{1887, "Cannot start the project of the batch unit!"};
inline constexpr Text CannotWriteBatchFolder{2300, "Cannot write to the batch directory!"};
inline constexpr Text BatchFileCorrupt{2399, "Batchfile is corrupt!"};
inline constexpr Text CreatingBatchFile{2826, "Creating batchfile"};
inline constexpr Text UnitSetUpElsewhere{3144, "Batch unit is currently setup by external device"};
inline constexpr Text SessionWithoutUnits{3175, "Neither an online session nor an import session is active!"};
inline constexpr Text ConfigBatch{3245, "Config batch"};
inline constexpr Text AddNewBatch{3259, "Add new batch"};
inline constexpr Text BatchFilesTopic{3428, "Batchfiles"};
inline constexpr Text StartingBatchManager{3638, "Starting batchmanager..."};
} // namespace text
