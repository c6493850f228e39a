#pragma once

#include "common/prompts.h"

/// Further styles of a request: which of the buttons that it shows, Cancel included, Enter presses. Else the first one.
inline constexpr RequestStyle SecondButtonPreset{0x100};
inline constexpr RequestStyle ThirdButtonPreset{0x200};
