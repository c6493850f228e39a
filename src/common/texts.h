#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ZelkMessage{1255, "ZELK Message"};
inline constexpr Text ZelkServiceMessage{1256, "ZELK Message"};
inline constexpr Text Ok{1261, "OK"};
inline constexpr Text SyntaxError{1282, "Syntax error!"};
inline constexpr Text OperationFailed{1753, "Operation failed!"};
inline constexpr Text AccessDenied{2439, "Access denied"};
inline constexpr Text FileIsReadOnly{2440, "File is readonly!"};
inline constexpr Text SeeReportFile{2948, "An error occured during the last operation. See report file:\n%s"};
inline constexpr Text SystemMessage{24000, "System message"};
} // namespace text
