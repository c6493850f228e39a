#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text DiasLibraryMissing{2755, "Runtime DLL (diascam.dll) not found!"};
inline constexpr Text SearchingDevices{2907, "Searching devices..."};
inline constexpr Text DiasSourceQuestion{3072, "To which source the driver should be connected to?"};
inline constexpr Text DiasSimulationFile{3073, "Simulation file"};
inline constexpr Text DiasCamera{3074, "Camera"};
} // namespace text
