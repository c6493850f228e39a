#pragma once

#include "drivers/cards/card_family.h"

// How instruments of several makers measure alike.

/// Direct and alternating current, of up to 3 A.
std::vector<MeasuringFunction> MakeCurrentFunctions(const MeasuringChoices& cycles, const MeasuringChoices& bandwidths,
                                                    bool hasAveraging);
MeasuringChoices ThermocoupleTypes();
