#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AllFilesFilter{1865, "All files (*.*)"};
inline constexpr Text ImportAsciiFile{1866, "Import ASCII file"};
inline constexpr Text BatchFilesFilter{2944, "Batch files (*.baf)"};
inline constexpr Text CreateLocalConfigFolder{
    2960, "The path for the local project configuration is not available.\nShould the directory <%s> be created?"};
} // namespace text
