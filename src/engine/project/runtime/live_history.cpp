#include "engine/project/runtime/live_history.h"

#include "common/busy.h"
#include "common/painted_waits.h"
#include "engine/project/daf/daf_limits.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/daf_buffers.h"
#include "engine/project/scan/history_buffers.h"

#include <algorithm>

namespace {

constexpr double SaveWaitSeconds = 5;
/// Older files keep their times in milliseconds.
constexpr double TimeTolerance = 0.0005;

std::vector<int> ComputedPositions(const CProject& project)
{
    std::vector<int> positions;
    for (const Channel& channel : project.channels) {
        const ChannelSettings& settings = channel.settings;
        if (channel.IsMath() || settings.options.Has(ChannelOption::MathOn) ||
            settings.zeroCorrection != ZeroCorrection::Off)
            positions.push_back(channel.number - 1);
    }
    return positions;
}

std::int64_t OldestScan(const ScanHistoryBuffer& ring)
{
    return std::max<std::int64_t>(ring.scansWritten - ring.capacity, 0);
}

/// What the ring held at one time.
struct RingTimes {
    RingTimes(const CProject& project, int ringIndex)
    {
        const std::scoped_lock lock(project.history.lock);
        const ScanHistoryBuffer& ring = project.history.rings.at(ringIndex);
        generation = ring.generation;
        first = OldestScan(ring);
        for (std::int64_t scan = first; scan < ring.scansWritten; ++scan)
            times.push_back(ring.times[scan % ring.capacity]);
    }

    int generation = 0;
    std::int64_t first = 0;
    std::vector<TimeValue> times;
};

/// Bands that were not there yet must not be drawn at 0.
void ClearBands(CProject& project)
{
    const ScanHistoryBuffer& ring = project.history.rings[ScanHistory::ShortTerm];
    const std::size_t rowSize = static_cast<std::size_t>(project.daf.channelCount) * DAFSideCount * ValueSlotSize;
    const auto rows = static_cast<std::size_t>(ring.scansWritten - OldestScan(ring));
    const std::size_t end = std::min(rows * rowSize, project.daf.bands.size());
    for (std::size_t slot = 0; slot < end; slot += ValueSlotSize)
        StoreValueSlot(project.daf.bands.data() + slot, ScanChannelInfo::WithStatus(ValueStatus::NoData));
}

void RestoreRing(CProject& project, int ringIndex, const std::vector<int>& positions)
{
    const RingTimes held(project, ringIndex);
    if (held.times.empty())
        return;
    const auto [earliest, latest] = std::ranges::minmax(held.times);
    RecordedDataReader reader(project, {.range = TimeRange{earliest, latest}, .channels = positions});
    ScanHistoryBuffer& ring = project.history.rings.at(ringIndex);

    const auto store = [&](std::int64_t scan) {
        const std::scoped_lock lock(project.history.lock);
        if (ring.generation != held.generation || scan < OldestScan(ring))
            return;
        const std::span<std::uint8_t> row = ring.Row(static_cast<int>(scan % ring.capacity));
        for (const int position : positions)
            StoreValueSlot(&row[static_cast<std::size_t>(position) * ValueSlotSize], reader.Value(position).AsSlot());
    };
    // Data reduction leaves scans out, and the latest are not in the file yet.
    const auto restore = [&] {
        reader.SeekTime(held.times.front() - TimeTolerance);
        for (std::size_t scan = 0; reader.Next();) {
            while (scan < held.times.size() && held.times[scan] < reader.Time() - TimeTolerance)
                ++scan;
            if (scan == held.times.size())
                return;
            if (held.times[scan] <= reader.Time() + TimeTolerance)
                store(held.first + static_cast<std::int64_t>(scan++));
        }
    };
    DoLongWork("Preparing curves...", BusyFlag::NoCancel, [&](const WorkReport&) { restore(); });

    // So that the windows draw their curves again.
    const std::scoped_lock lock(project.history.lock);
    if (ring.generation == held.generation)
        ++ring.generation;
}

} // namespace

void ForgetComputedHistory(CProject& project)
{
    const std::scoped_lock lock(project.history.lock);
    const std::vector<int> positions = ComputedPositions(project);
    for (ScanHistoryBuffer& ring : project.history.rings) {
        const auto rows = static_cast<int>(ring.scansWritten - OldestScan(ring));
        for (int row = 0; row < rows; ++row) {
            for (const int position : positions)
                StoreValueSlot(&ring.Row(row)[static_cast<std::size_t>(position) * ValueSlotSize],
                               ScanChannelInfo::WithStatus(ValueStatus::NoData));
        }
        ++ring.generation;
    }
    InitDAFBuffers(project);
    ClearBands(project);
}

void RestoreComputedHistory(CProject& project)
{
    const std::vector<int> positions = ComputedPositions(project);
    if (positions.empty() || !project.IsMeasuring())
        return;
    {
        const PaintedWaits waits;
        TheSaveManager().WaitForProjectSaved(project, SaveWaitSeconds);
    }
    for (const int ring : {ScanHistory::ShortTerm, ScanHistory::LongTerm})
        RestoreRing(project, ring, positions);
}
