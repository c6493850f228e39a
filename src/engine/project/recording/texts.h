#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CrcOk{1007, "CRC OK"};
inline constexpr Text StatusColumn{1397, "Status"};
inline constexpr Text RecordedFileGone{1525, "The data file is not available anymore!"};
inline constexpr Text RecordNumberExists{1531, "A record with the selected number already exists!\nThe new measured "
                                               "data can be appended or the data file can be replaced."};
inline constexpr Text AppendToRecord{1532, "Append"};
inline constexpr Text ReplaceRecord{1534, "Replace"};
inline constexpr Text TooManyInvalidBlocks{1632, "Too many invalid data blocks! Unable to repair file."};
inline constexpr Text ScanningData{1935, "Scanning..."};
inline constexpr Text DataBlocksModified{1936, "Data blocks modified"};
inline constexpr Text DataBlocksRepaired{1937, "Data blocks repaired but still invalid"};
inline constexpr Text NoValidDataScan{2160, "At least no valid data scan found"};
inline constexpr Text PreparingProject{2456, "Preparing project..."};
inline constexpr Text ValidatingDataFile{2828, "Validating data file..."};
inline constexpr Text FilenameColumn{2942, "Filename"};
inline constexpr Text DataValidationReport{3164, "Data validation report"};
} // namespace text
