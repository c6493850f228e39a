#include "engine/acquisition/alarms/alarm_bands.h"

#include "engine/project/daf/daf_limits.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/project/model/state/scan_history.h"

#include <algorithm>

namespace {

/// A band that is not checked is not valid.
struct Bands {
    ScanChannelInfo upper = ScanChannelInfo::WithStatus(ValueStatus::Error);
    ScanChannelInfo lower = ScanChannelInfo::WithStatus(ValueStatus::Error);
};

const DAFInfo* ActiveFile(const CProject& project)
{
    const std::vector<DAFInfo>& files = project.settings.dynamicAlarmFiles;
    const AlarmSettings& alarms = project.settings.alarms;
    const int index = alarms.dynamicAlarmFileIndex;
    return alarms.useDynamicAlarmFile && index >= 0 && index < std::ssize(files) ? &files[index] : nullptr;
}

/// Moves the position on to the sample nearest to the time. False when the set ends before it.
bool SeekInSet(DAFState& daf, double elapsed)
{
    const std::vector<double>& times = daf.sets[daf.setInUse].times;
    for (int sample = daf.position; sample < std::ssize(times) && times[sample] >= 0; ++sample) {
        daf.position = sample;
        if (times[sample] < elapsed)
            continue;
        if (sample > 0 && elapsed - times[sample - 1] < times[sample] - elapsed)
            --daf.position;
        return true;
    }
    return false;
}

/// False beyond the end of the curves, and while the stretch that holds the time has yet to be loaded.
bool SeekSample(DAFState& daf, double elapsed)
{
    if (daf.setInUse < 0 && daf.sets[0].filled)
        daf.setInUse = 0;
    if (daf.setInUse < 0)
        return false;
    if (SeekInSet(daf, elapsed))
        return true;

    const int other = 1 - daf.setInUse;
    if (!daf.sets[other].filled)
        return false;
    daf.sets[daf.setInUse].filled = false;
    daf.setInUse = other;
    daf.position = 0;
    return SeekInSet(daf, elapsed);
}

Bands ComputeBands(DAFState& daf, const DAFInfo& file, const Channel& channel, double elapsed)
{
    if (!SeekSample(daf, elapsed))
        return {};
    const DAFZoneInfo* zone = FindDAFZone(file, elapsed);
    if (!zone || channel.number > std::ssize(zone->channels))
        return {};

    const DAFChannelInfo& tolerances = zone->channels[channel.number - 1];
    const auto reference = [&](DAFSide side) {
        return DAFReference(daf, daf.sets[daf.setInUse], DAFCurveOf(file, side), daf.position, channel.run.dafSlot);
    };
    const ScanChannelInfo upper = reference(DAFSide::Upper);
    const ScanChannelInfo lower = reference(DAFSide::Lower);
    const bool checked = tolerances.checked && !daf.checkingSuspended && upper.IsValid() && lower.IsValid();
    const ValueStatus status = checked ? ValueStatus::Valid : ValueStatus::Error;
    return {ScanChannelInfo::WithStatus(status, DAFBandValue(tolerances, DAFSide::Upper, upper.value)),
            ScanChannelInfo::WithStatus(status, DAFBandValue(tolerances, DAFSide::Lower, lower.value))};
}

void StoreBands(CProject& project, int slot, const Bands& bands)
{
    DAFState& daf = project.daf;
    const auto row = static_cast<std::size_t>(project.history.rings[ScanHistory::ShortTerm].writePosition);
    const std::size_t offset = (row * daf.channelCount + slot) * DAFSideCount * ValueSlotSize;
    if (offset + DAFSideCount * ValueSlotSize > daf.bands.size())
        return;
    StoreValueSlot(&daf.bands[offset], bands.upper);
    StoreValueSlot(&daf.bands[offset + ValueSlotSize], bands.lower);
}

} // namespace

bool TestAlarmBand(CProject& project, double curveSeconds, const Channel& channel, AlarmType type)
{
    const DAFInfo* file = ActiveFile(project);
    if (!file || !channel.run.inDAF)
        return false;
    const Bands bands = ComputeBands(project.daf, *file, channel, curveSeconds);
    StoreBands(project, channel.run.dafSlot, bands);

    const ScanChannelInfo value = channel.run.current;
    if (type == ALARM_TYPE_H) {
        return bands.upper.IsValid() &&
               (value.IsValid() ? value.value >= bands.upper.value : value.Status() == ValueStatus::Overflow);
    }
    return type == ALARM_TYPE_L && bands.lower.IsValid() &&
           (value.IsValid() ? value.value <= bands.lower.value : value.Status() == ValueStatus::Underflow);
}
