#pragma once

#include <QColor>

inline constexpr QColor ControlFrameColour{0xDC, 0xDC, 0xDC};
inline constexpr QColor DisabledBackgroundColour{0xE1, 0xE1, 0xE1};
inline constexpr QColor DisabledTextColour{0x80, 0x80, 0x80};
/// Behind the edit and list parts of a combo box.
inline constexpr QColor LightInputColour{0xF2, 0xFA, 0xFF};
inline constexpr QColor ShadowColour{0xA0, 0xA0, 0xA0};
inline constexpr QColor DarkShadowColour{0x69, 0x69, 0x69};
inline constexpr QColor CheckMarkColour{0x78, 0x78, 0xFF};
inline constexpr QColor DisabledCheckMarkColour{0x64, 0x64, 0x64};
