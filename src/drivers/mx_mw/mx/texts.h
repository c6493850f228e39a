#pragma once

#include "drivers/mx_mw/texts.h"

namespace text {
inline constexpr Text MxLibraryMissing{2582,
                                       "MX runtime DLL (daqmx.dll / daqhandler.dll / daqmxinitcomm.dll / "
                                       "dllmxfileaccess.dll) not found!\nPlease install latest ZELK version (full "
                                       "installation, not servicepack)."};
} // namespace text
