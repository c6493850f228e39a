#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text QornMarkerColumn{3488, "Marker"};
inline constexpr Text FtpUploadFailed{
    3494, "FTP server connected, but upload failed. Please check access rights (FTP login)!"};
} // namespace text
