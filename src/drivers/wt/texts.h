#pragma once

#include "drivers/kit/texts.h"

namespace text {
inline constexpr Text PowerMeterAddressMode{1453, "Connection ok, but cannot receive setup!\n"
                                                  "Please check, if powermeter is set to interface ADDRESS MODE A !"};
inline constexpr Text OtherPowerMeterModel{1546, "The connected instrument is not a %s."};
inline constexpr Text PowerMeterElement{2769, "Element"};
inline constexpr Text HarmonicOrder{2809, "Order"};
inline constexpr Text AdjustNumericDisplay{2810, "Adjust numeric display of instrument to setup items?"};
inline constexpr Text TypeOfSetup{3100, "Type of Setup?"};
inline constexpr Text HarmonicSetup{3101, "HA"};
inline constexpr Text SetupLabel{3132, "Setup"};
} // namespace text
