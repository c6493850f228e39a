#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotWriteFile{1288, "Cannot write file\nMaybe disk is write protected or full."};
inline constexpr Text DiskFull{1294, "Disk full!"};
inline constexpr Text InvalidFileFormat{2465, "Invalid format!"};
inline constexpr Text AppendingData{2827, "Appending data..."};
} // namespace text
