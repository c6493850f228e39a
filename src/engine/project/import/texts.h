#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotImportProjectFile{1305, "Cannot import a project file!"};
inline constexpr Text ImportError{1310, "Import error!"};
inline constexpr Text BaseProjectNotCompatible{1742, "Projects are not compatible!"};
inline constexpr Text TargetIsBaseProject{1743, "You cannot select the same file name as target and base project!"};
inline constexpr Text NoChannelToImport{2409, "Cannot find any channel to import with the current format!"};
inline constexpr Text CopyCalibrationData{
    2795, "The default project contains calibration data. Copy these data to import project?"};
inline constexpr Text ImportSerialNumberMismatch{3076, "Import error due to serial number mismatch!"};
inline constexpr Text TopicAsciiFormat{3455, "Ascii_format"};
inline constexpr Text NoDataFiles{1573, "No data files!"};
inline constexpr Text EnterSampleRate{1751, "Please enter sample rate manually."};
} // namespace text
