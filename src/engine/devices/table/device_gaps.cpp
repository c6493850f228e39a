#include "engine/devices/table/device_gaps.h"

#include "common/format.h"
#include "engine/devices/table/device_table.h"

#include <algorithm>
#include <mutex>

namespace {

std::mutex gapMutex;
/// Ordered by sort time.
std::vector<DeviceGapInfo> gapQueue;

void RefreshCountsUnderLock()
{
    for (int index = 0; index < DeviceCount(); ++index) {
        DeviceInterfaceData& device = GetDevice(index);
        device.gapCount = static_cast<int>(std::ranges::count(gapQueue, index, &DeviceGapInfo::deviceIndex));
        const auto first = std::ranges::find(gapQueue, index, &DeviceGapInfo::deviceIndex);
        if (first != gapQueue.end())
            device.firstGapTime = first->sortTime;
        else
            device.gapActive = false;
    }
}

} // namespace

int NextDeviceGapId()
{
    static std::atomic<int> lastId = 0;
    return ++lastId;
}

void QueueDeviceGap(const DeviceGapInfo& gap)
{
    const std::scoped_lock lock(gapMutex);
    gapQueue.insert(std::ranges::upper_bound(gapQueue, gap.sortTime, {}, &DeviceGapInfo::sortTime), gap);
    RefreshCountsUnderLock();
}

bool RemoveDeviceGapById(int id)
{
    const std::scoped_lock lock(gapMutex);
    const auto gap = std::ranges::find(gapQueue, id, &DeviceGapInfo::id);
    if (gap == gapQueue.end())
        return false;
    gapQueue.erase(gap);
    RefreshCountsUnderLock();
    return true;
}

bool UpdateDeviceGap(const DeviceGapInfo& gap)
{
    const std::scoped_lock lock(gapMutex);
    const auto queued = std::ranges::find(gapQueue, gap.id, &DeviceGapInfo::id);
    if (queued == gapQueue.end())
        return false;
    *queued = gap;
    std::ranges::stable_sort(gapQueue, {}, &DeviceGapInfo::sortTime);
    RefreshCountsUnderLock();
    return true;
}

std::vector<DeviceGapInfo> QueuedDeviceGaps()
{
    const std::scoped_lock lock(gapMutex);
    return gapQueue;
}

void RefreshDeviceGapCounts()
{
    const std::scoped_lock lock(gapMutex);
    RefreshCountsUnderLock();
}

QString FormatDeviceGap(const DeviceGapInfo& gap)
{
    return Format("%d\x01%lf\x01%lf\x01%lf\x01%d\x01%d", gap.deviceIndex, gap.start, gap.end, gap.sortTime, gap.state,
                  gap.id);
}

QStringList ListDeviceGaps()
{
    const std::scoped_lock lock(gapMutex);
    QStringList lines;
    for (const DeviceGapInfo& gap : gapQueue)
        lines << FormatDeviceGap(gap);
    return lines;
}
