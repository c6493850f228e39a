#pragma once

#include "drivers/kit/texts.h"

namespace text {
inline constexpr Text NoModule{2604, "No module"};
inline constexpr Text Universal4Module{2605, "Universal module\n4 channels\n10ms"};
inline constexpr Text Universal10Module{2606, "Universal module\n10 channels\n100ms"};
inline constexpr Text DigitalInputs5VModule{2607, "Digital inputs\n10 channels\nDC5V"};
inline constexpr Text DigitalOutputsModule{2608, "Digital outputs\n10 channels"};
inline constexpr Text FourWireModule{2897, "Universal module\n6 channels\n10ms\n4 wire"};
inline constexpr Text AnalogOutputsModule{2898, "Analog outputs\n8 channels"};
inline constexpr Text DigitalInputs24VModule{2918, "Digital inputs\n10 channels\n24V"};
inline constexpr Text VtdModule{3115, "VTD module block\n30 channels\n500ms"};
inline constexpr Text PulseModule{4345, "Pulse module\n10 channels\n100ms"};
inline constexpr Text JunctionInternal{2629, "Internal"};
inline constexpr Text JunctionExternal{2630, "External"};
inline constexpr Text NoCardAvailable{2467, "No card available!"};
} // namespace text
