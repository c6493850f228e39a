#include "engine/project/scan/daf_buffers.h"

#include "engine/project/daf/daf_streaming.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/settings/messages/messages.h"

#include <algorithm>

namespace {

constexpr int SamplesPerSet = 200000; ///< over all checked channels
constexpr int BandsPerChannel = 2;

const DAFInfo* CurrentFile(const CProject& project)
{
    const std::vector<DAFInfo>& files = project.settings.dynamicAlarmFiles;
    const int index = project.settings.alarms.dynamicAlarmFileIndex;
    return index >= 0 && index < std::ssize(files) ? &files[index] : nullptr;
}

void SizeBuffers(CProject& project, int channelCount)
{
    DAFState& daf = project.daf;
    daf.channelCount = channelCount;
    daf.capacity = std::max(SamplesPerSet / channelCount, 1);
    const std::size_t rowSize = static_cast<std::size_t>(channelCount) * ValueSlotSize;
    for (DAFBufferSet& set : daf.sets) {
        set.times.assign(daf.capacity, DAFBufferSet::NoSampleTime);
        for (std::vector<std::uint8_t>& values : set.values)
            values.assign(daf.capacity * rowSize, 0);
    }
    daf.bands =
        platform::ZeroedBytes(rowSize * BandsPerChannel * project.history.rings[ScanHistory::ShortTerm].capacity);
}

} // namespace

void FreeDAFBuffers(CProject& project)
{
    std::scoped_lock lock(project.history.lock);
    project.daf.sets = {};
    project.daf.bands = platform::ZeroedBytes();
    project.daf.capacity = 0;
    project.daf.channelCount = 0;
    for (Channel& channel : project.channels)
        SetBufferSelection(channel, false);
}

void InitDAFBuffers(CProject& project, bool force)
{
    std::unique_lock lock(project.history.lock);
    FreeDAFBuffers(project);
    if (!project.settings.alarms.useDynamicAlarmFile && !force)
        return;
    const DAFInfo* file = CurrentFile(project);
    std::vector<int> positions = file ? file->checkedChannels : std::vector<int>();
    ValidateChannelNumbers(project, positions);
    if (positions.empty()) {
        // They are not known before the file has been read, which a start does, nor away from home.
        project.settings.alarms.useDynamicAlarmFile &= file && file->zones.empty();
        return;
    }

    SizeBuffers(project, static_cast<int>(positions.size()));
    int slot = 0;
    for (const int position : positions) {
        SetBufferSelection(project.channels[position], true);
        project.channels[position].run.dafSlot = slot++;
    }
    // Outside a measurement the curves are read at once, which takes `DataFileLock`.
    if (!project.IsMeasuring())
        lock.unlock();
    ResetDAFState(project);
}

bool ResetDAFState(CProject& project, bool reloadCheck)
{
    std::unique_lock lock(project.history.lock);
    DAFState& daf = project.daf;
    daf.position = 0;
    const bool firstStretchLoaded = daf.setInUse == 0 && daf.streamedRecords <= 2 * std::int64_t{daf.capacity};
    if (reloadCheck && firstStretchLoaded)
        return true;

    daf.setToFill = 0;
    daf.setInUse = -1;
    daf.endMark = 0;
    daf.streamedRecords = 0;
    daf.baseTime = 0;
    for (DAFBufferSet& set : daf.sets)
        set.filled = false;

    if (project.IsMeasuring()) {
        project.run.jobs.Set(ProjectJob::ReloadDAF);
        return true;
    }
    lock.unlock();
    if (CheckDAFReload(project, true))
        return true;
    AddDeviceMessage(MessageKind::AlarmReferenceLoadError);
    return false;
}
