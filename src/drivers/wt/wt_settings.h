#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/driver_settings.h"

/// What the user sets for a power meter of the newer models. The older ones have none.
struct WTSettings : WTSettingsInfo {
    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;

    /// The values of a list item: the total, the DC part and the orders.
    int ValuesPerListItem() const { return harmonicOrder + 2; }
};
