#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text DXInternalFiles{1788, "Internal files"};
inline constexpr Text DXExternalFiles{1789, "External files"};
inline constexpr Text DXExternalMemory{1795, "External memory"};
inline constexpr Text DXWrongMemoryOutput{1797, "Memory output interface isn´t set correct (Base setup)!"};
inline constexpr Text DXEventFiles{1798, "Event files"};
inline constexpr Text DXDisplayFiles{1799, "Display files"};
inline constexpr Text DXSetupProgramNotFound{1805, "DX/MV Setup program not found: "};
inline constexpr Text DXMathChannelsChanged{2279, "Math channels: %d (%d)"};
inline constexpr Text DXLoopsChanged{2385, "Loops: I: %d (%d) E: %d (%d)"};
inline constexpr Text NoCXRecorder{2390, "Connected device is no CX recorder!"};
inline constexpr Text NoDXRecorder{2391, "Connected device is no DX/MV recorder!"};
inline constexpr Text DXHeader{2514, "Header"};
inline constexpr Text DXTLogFiles{2807, "TLog files"};
inline constexpr Text DXDigitalOutput{2842, "Digital output"};
inline constexpr Text DXAnalogOutput{2843, "Analog output"};
inline constexpr Text NoSetupsToSecureRecorders{3213, "Sending setups to pharma recorders is not supported."};
inline constexpr Text TopicDXRecorders{3396, "DX_MV_CX_DXA"};
} // namespace text
