#pragma once

// The FIFOs in which an MX100 keeps its scans: one for each interval at which it measures. These wait for the unit.

#include "drivers/mx_mw/mx/mx_unit.h"
#include "engine/devices/table/scan_record.h"

#include <functional>
#include <vector>

/// Never `Valid` for a channel without a measured value.
DeviceScanValue ConvertMXDataValue(const ZelkMxValue& value);
/// The type of alarm that is on, of the first level in the low four bits and of the second in the next.
std::uint16_t GetMXAlarmWord(const ZelkMxValue& value);

struct MXFifo {
    int index = 0;
    double interval = 0;       ///< Seconds.
    std::vector<int> channels; ///< The numbers of those that it holds; none in a FIFO that is not used.

    // What it holds. The unit numbers its scans.
    std::int64_t first = 0;
    std::int64_t last = -1; ///< Negative: nothing yet.
    std::int64_t delivered = -1;
    std::int64_t taken = -1; ///< Read, and delivered unless the other FIFOs fail.

    /// Asks the unit for `first` and `last`.
    bool Update(MXUnit& unit);
    /// Which scan ends a span that follows the one delivered last. Clocks that differ a little neither lose nor double
    /// a scan. It may be one that the unit is about to take.
    std::int64_t EndOfSpan(double seconds) const;
    /// Hands out the values, scan by scan. False for a broken connection, or for data that was not asked for.
    bool Read(MXUnit& unit, std::int64_t from, std::int64_t to, const std::function<void(const ZelkMxValue&)>& take);

    std::int64_t unitTime = 0; ///< UTC, of the last scan read.
};
