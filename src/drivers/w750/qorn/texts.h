#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text QornUploadSuccessful{3265, "Upload of QORN settings successful!"};
inline constexpr Text QornCardError{
    3272, "SD card error! Access not possible. Maybe SD card has been removed or, is write protected or full."};
inline constexpr Text QornFileUploaded{3522, "QORN Command file uploaded:"};
inline constexpr Text QornVersionTooOld{3836, "Minimum required QORN version for the used PLC functions is %g!"};
} // namespace text
