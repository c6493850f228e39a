#pragma once

#include "common/time/time_value.h"
#include "engine/project/model/scan_layout.h"
#include "engine/project/model/state/scan_history.h"

#include <optional>

// The buffers of a running project. Any thread: all that take a project take `history.lock`.

class CProject;

enum class HistoryScope {
    Everything,
    ShortTermRing, ///< the long-term ring is freed, the other buffers stay
};

/// Builds the rings, the buffers of `project.recording`, the devices' alarm words and the DAF buffers. Needs the scan
/// layout. Rings that do not fit into half of the free memory are made shorter, and the message log says so.
void InitScanHistory(CProject& project, HistoryScope scope = HistoryScope::Everything);

/// The configured number of scans, halved until their values fit into half of the free bytes.
int FitHistoryCapacity(int scans, int channelCount, std::uint64_t freeBytes);

/// Empties both rings.
void ResetScanHistory(CProject& project);

/// Moves the write position on. The caller holds `history.lock`.
void AdvanceHistoryRing(ScanHistoryBuffer& ring);
/// Writes a scan, a value slot for each channel, and moves on. `values` may be the ring's own row at the write
/// position. The caller holds `history.lock`.
void AppendScan(ScanHistoryBuffer& ring, TimeValue time, Flags<BlockFlag> flags, std::span<const std::uint8_t> values);

/// Appends the scan to the short-term ring and, when its turn has come, to the long-term ring.
void StoreScanInHistory(CProject& project, TimeValue time, Flags<BlockFlag> flags,
                        std::span<const std::uint8_t> values);

/// How far a reader has read a ring. A new one stands before the oldest scan.
struct HistoryCursor {
    int generation = -1;
    std::int64_t nextScan = 0;
};

/// Scans copied out of a ring, oldest first. Keep it between calls, so that its memory is used again.
struct HistoryScans {
    std::vector<TimeValue> times;
    std::vector<std::uint8_t> flags;  ///< `BlockFlag`s
    std::vector<std::uint8_t> values; ///< per scan `channelCount` value slots
    int channelCount = 0;
    bool restarted = false; ///< they do not follow those read before: the ring was emptied or has overtaken the reader
    bool more = false;      ///< further scans are waiting

    int Count() const { return static_cast<int>(times.size()); }
    ScanChannelInfo Value(int scan, int channel) const
    {
        return LoadValueSlot(&values[(static_cast<std::size_t>(scan) * channelCount + channel) * ValueSlotSize]);
    }
};

/// Copies the scans that are new to the cursor and moves it on: all channels, or those at `positions` in that order.
/// One call copies about a megabyte at most, so that the measurement never waits long; repeat it while `more` is set.
void CopyScansSince(const CProject& project, int ring, HistoryCursor& cursor, HistoryScans& scans,
                    std::span<const int> positions = {});

/// The most recent scan of the ring; none while it is empty.
std::optional<HistoryScans> CopyNewestScan(const CProject& project, int ring);

/// Clears the statistic results that text tokens and scripts read. GUI thread.
void ResetStatistics(CProject& project);
