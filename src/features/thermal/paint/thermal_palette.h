#pragma once

#include "common/geometry/color.h"

#include <array>

/// From the coldest temperature to the hottest.
using ThermalPalette = std::array<Color, 256>;

/// MultiColor, SymIICon, Spectrum, Thermo, Gray, Hot metal and Iron. An index beyond the list takes its nearest end.
const ThermalPalette& GetThermalPalette(int index);
