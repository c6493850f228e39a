#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ClearInstrumentMemory{2729, "Clear internal device memory?"};
inline constexpr Text NoStandaloneScan{2770, "No data acquisition running (idle status)"};
inline constexpr Text StandaloneScanRuns{2771, "Data acquisition is in progress"};
inline constexpr Text SetupNotTakenOver{
    2791, "The setup has been changed, but not set as current setting. Press OK button in device dialog, so that new "
          "settings can take effect."};
} // namespace text
