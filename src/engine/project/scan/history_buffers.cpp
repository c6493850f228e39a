#include "engine/project/scan/history_buffers.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/numeric.h"
#include "common/system/system_info.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/model/state/statistic_results.h"
#include "engine/project/recording/writing/copies_to_save.h"
#include "engine/project/scan/daf_buffers.h"
#include "engine/project/scan/texts.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace {

constexpr std::uint64_t LowMemoryBytes = 200000;
constexpr double BufferedSeconds = 10;
constexpr int RecordHeaderSize = 9; ///< time and flag byte
constexpr int RecordCrcSize = 2;
constexpr int MaxRecordingBytes = 1 << 30;
constexpr std::size_t BytesPerCopy = 1 << 20;

void EmptyRing(ScanHistoryBuffer& ring)
{
    ring.writePosition = 0;
    ring.wrapped = false;
    ring.scansWritten = 0;
    ++ring.generation;
}

void SizeRing(ScanHistoryBuffer& ring, int capacity, int channelCount)
{
    EmptyRing(ring);
    ring.capacity = 0; // until there is memory for it
    ring.channelCount = channelCount;
    ring.values = platform::ZeroedBytes(capacity * ring.RowSize());
    ring.times = std::vector<double>(capacity);
    ring.flags = std::vector<std::uint8_t>(capacity);
    ring.capacity = capacity;
}

/// False when there is no memory for it, as under a limit for the program. The ring is then empty.
bool TrySizeRing(ScanHistoryBuffer& ring, int capacity, int channelCount)
{
    try {
        SizeRing(ring, capacity, channelCount);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

/// False when the ring had to be made shorter.
bool BuildRing(ScanHistoryBuffer& ring, int channelCount)
{
    const int wanted = std::max(Settings()->projects.onlineHistoryScans, 0);
    const std::uint64_t freeBytes = GetAvailableVirtualMemory();
    int capacity = FitHistoryCapacity(wanted, channelCount, freeBytes);
    while (!TrySizeRing(ring, capacity, channelCount))
        capacity /= 2;
    if (TraceLevel() != TraceLevelOff)
        WriteTraceFile(FormatBytes("Free system memory: %llu, ScanHistoryBuffer: %ld", freeBytes, ring.capacity));
    return ring.capacity == wanted;
}

void BuildRecordingBuffers(CProject& project)
{
    const auto stored = static_cast<int>(std::ranges::count_if(project.channels, &Channel::IsStored));
    RecordingState& recording = project.recording;
    recording.scanRecordLength =
        RecordHeaderSize + stored * ValueSlotSize + (project.settings.format.blockCrc ? RecordCrcSize : 0);
    const std::size_t scans = std::clamp(TruncateToInt(BufferedSeconds / project.settings.interval.seconds), 1,
                                         MaxRecordingBytes / recording.scanRecordLength);

    recording.blocks.assign(scans * recording.scanRecordLength, 0);
    PrepareCopyToSave(std::ssize(recording.blocks));
    recording.usedLength = 0;
    recording.handedOver = 0;
    recording.meanBlock.assign(recording.scanRecordLength, 0);
    recording.meanSums.assign(stored, 0);
    recording.meanCounts.assign(stored, 0);
    recording.changedValueBlocks.clear();
    recording.indexEntries.clear();
    recording.changedValueFile.clear();
    if (project.settings.format.saveMode == SaveMode::ChangedValues) {
        recording.changedValueBlocks.reserve(scans * project.layout.blockLength);
        recording.indexEntries.reserve(scans * project.layout.indexEntryLength);
    }
}

/// False when a ring had to be made shorter.
bool BuildBuffers(CProject& project, HistoryScope scope)
{
    std::unique_lock lock(project.history.lock);
    const int channelCount = project.channels.Count();
    for (ScanHistoryBuffer& ring : project.history.rings)
        SizeRing(ring, 0, channelCount);
    project.history.lastLongTermScan = ScanHistory::SampleNextScan;

    if (scope == HistoryScope::Everything) {
        BuildRecordingBuffers(project);
        project.alarms.deviceAlarmWords.assign(channelCount, 0);
    }
    bool complete = BuildRing(project.history.rings[ScanHistory::ShortTerm], channelCount);
    if (scope == HistoryScope::Everything) {
        if (project.settings.longTermBuffer.enabled)
            complete &= BuildRing(project.history.rings[ScanHistory::LongTerm], channelCount);
        if (!project.IsMeasuring())
            lock.unlock(); // the reference curves are read, which takes `DataFileLock`
        InitDAFBuffers(project);
    }
    return complete;
}

void AppendRow(HistoryScans& scans, std::span<const std::uint8_t> row, std::span<const int> positions)
{
    if (positions.empty()) {
        scans.values.insert(scans.values.end(), row.begin(), row.end());
        return;
    }
    std::size_t end = scans.values.size();
    scans.values.resize(end + positions.size() * ValueSlotSize);
    for (const int position : positions) {
        const std::size_t offset = static_cast<std::size_t>(position) * ValueSlotSize;
        if (position >= 0 && offset < row.size())
            std::memcpy(&scans.values[end], &row[offset], ValueSlotSize);
        else
            StoreValueSlot(&scans.values[end], ScanChannelInfo::WithStatus(ValueStatus::NoData));
        end += ValueSlotSize;
    }
}

} // namespace

void InitScanHistory(CProject& project, HistoryScope scope)
{
    const bool complete = BuildBuffers(project, scope);
    if (!complete)
        AddDeviceMessage(MessageKind::HistoryBufferMemoryError);
    // Not under the lock: the measurement must not wait for the user.
    if (GetAvailableVirtualMemory() < LowMemoryBytes)
        ServiceMessage(text::LowOnMemory);
}

int FitHistoryCapacity(int scans, int channelCount, std::uint64_t freeBytes)
{
    while (scans > 0 && static_cast<std::uint64_t>(scans) * channelCount * ValueSlotSize > freeBytes / 2)
        scans /= 2;
    return scans;
}

void ResetScanHistory(CProject& project)
{
    std::scoped_lock lock(project.history.lock);
    for (ScanHistoryBuffer& ring : project.history.rings)
        EmptyRing(ring);
    project.history.lastLongTermScan = ScanHistory::SampleNextScan;
}

void AdvanceHistoryRing(ScanHistoryBuffer& ring)
{
    if (ring.capacity == 0)
        return;
    ++ring.scansWritten;
    if (++ring.writePosition == ring.capacity) {
        ring.writePosition = 0;
        ring.wrapped = true;
    }
}

void AppendScan(ScanHistoryBuffer& ring, TimeValue time, Flags<BlockFlag> flags, std::span<const std::uint8_t> values)
{
    if (ring.capacity == 0)
        return;
    ring.times[ring.writePosition] = time;
    ring.flags[ring.writePosition] = flags.Raw();
    const std::span<std::uint8_t> row = ring.Row(ring.writePosition);
    if (values.data() != row.data())
        std::copy_n(values.data(), std::min(values.size(), row.size()), row.data());
    AdvanceHistoryRing(ring);
}

void StoreScanInHistory(CProject& project, TimeValue time, Flags<BlockFlag> flags, std::span<const std::uint8_t> values)
{
    ScanHistory& history = project.history;
    std::scoped_lock lock(history.lock);
    const LongTermBuffer& longTerm = project.settings.longTermBuffer;
    const int scanCount = project.run.scanCount;
    const std::int64_t passed = std::int64_t{scanCount} - history.lastLongTermScan;
    if (longTerm.enabled && (passed >= longTerm.scanDivisor || passed < 0)) {
        AppendScan(history.rings[ScanHistory::LongTerm], time, flags, values);
        history.lastLongTermScan = scanCount;
    }
    AppendScan(history.rings[ScanHistory::ShortTerm], time, flags, values);
}

void CopyScansSince(const CProject& project, int ringIndex, HistoryCursor& cursor, HistoryScans& scans,
                    std::span<const int> positions)
{
    scans.times.clear();
    scans.flags.clear();
    scans.values.clear();

    std::scoped_lock lock(project.history.lock);
    const ScanHistoryBuffer& ring = project.history.rings.at(ringIndex);
    const std::int64_t oldest = std::max<std::int64_t>(ring.scansWritten - ring.capacity, 0);
    scans.restarted = cursor.generation != ring.generation || cursor.nextScan < oldest;
    if (scans.restarted)
        cursor = {ring.generation, oldest};
    scans.channelCount = positions.empty() ? ring.channelCount : static_cast<int>(positions.size());

    for (std::size_t bytes = 0; cursor.nextScan < ring.scansWritten && bytes < BytesPerCopy; ++cursor.nextScan) {
        const auto position = static_cast<int>(cursor.nextScan % ring.capacity);
        scans.times.push_back(ring.times[position]);
        scans.flags.push_back(ring.flags[position]);
        AppendRow(scans, ring.Row(position), positions);
        bytes += RecordHeaderSize + static_cast<std::size_t>(scans.channelCount) * ValueSlotSize;
    }
    scans.more = cursor.nextScan < ring.scansWritten;
}

std::optional<HistoryScans> CopyNewestScan(const CProject& project, int ringIndex)
{
    std::scoped_lock lock(project.history.lock);
    const ScanHistoryBuffer& ring = project.history.rings.at(ringIndex);
    if (ring.scansWritten == 0)
        return std::nullopt;
    HistoryCursor cursor{ring.generation, ring.scansWritten - 1};
    HistoryScans scans;
    CopyScansSince(project, ringIndex, cursor, scans);
    return scans;
}

void ResetStatistics(CProject& project)
{
    StoreStatisticResult(project, {}, StatisticHolder::First);
}
