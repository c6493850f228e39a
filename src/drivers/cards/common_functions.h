#pragma once

#include "drivers/cards/card_family.h"

// How instruments of several makers measure alike.

/// Direct and alternating current, of up to 3 A.
std::vector<MeasuringFunction> MakeCurrentFunctions(const MeasuringChoices& cycles, const MeasuringChoices& bandwidths,
                                                    bool hasAveraging);
/// Resistance over two and over four wires. `choice` is the command that chooses the function, which some abbreviate.
MeasuringFunction MakeTwoWireFunction(const char* choice, const MeasuringChoices& ranges,
                                      const MeasuringChoices& cycles);
MeasuringFunction MakeFourWireFunction(const char* choice, const MeasuringChoices& ranges,
                                       const MeasuringChoices& cycles);
MeasuringChoices ThermocoupleTypes();
