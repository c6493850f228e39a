#include "acquisition/alarms/alarm_bands.h"

#include "project/model/channels/alarm_values.h"
#include "project/model/project.h"
#include "project/model/state/daf_state.h"
#include "project/model/state/scan_history.h"

#include <algorithm>

namespace {

constexpr int LowerCurve = 0; ///< the lower envelope of the reference runs, or the only curve
constexpr int UpperCurve = 1;
constexpr int BandsPerChannel = 2;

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

const DAFZoneInfo* FindZone(const DAFInfo& file, double elapsed)
{
    const auto zone = std::partition_point(file.zones.begin(), file.zones.end(),
                                           [&](const DAFZoneInfo& each) { return each.end <= elapsed; });
    if (zone != file.zones.end())
        return &*zone;
    return !file.zones.empty() && file.zones.back().end == elapsed ? &file.zones.back() : nullptr;
}

ScanChannelInfo Reference(const DAFState& daf, int curve, int slot)
{
    const std::vector<std::uint8_t>& values = daf.sets[daf.setInUse].values[curve];
    const std::size_t offset = (static_cast<std::size_t>(daf.position) * daf.channelCount + slot) * ValueSlotSize;
    return offset + ValueSlotSize <= values.size() ? LoadValueSlot(&values[offset])
                                                   : ScanChannelInfo::WithStatus(ValueStatus::NoData);
}

ScanChannelInfo MakeBand(float reference, float tolerance, bool percent, bool checked)
{
    const float band = reference + (percent ? reference * tolerance / 100 : tolerance);
    return ScanChannelInfo::WithStatus(checked ? ValueStatus::Valid : ValueStatus::Error, band);
}

Bands ComputeBands(DAFState& daf, const DAFInfo& file, const Channel& channel, double elapsed)
{
    if (!SeekSample(daf, elapsed))
        return {};
    const DAFZoneInfo* zone = FindZone(file, elapsed);
    if (!zone || channel.number > std::ssize(zone->channels))
        return {};

    const DAFChannelInfo& tolerances = zone->channels[channel.number - 1];
    const ScanChannelInfo upper =
        Reference(daf, file.twoReferenceCurves ? UpperCurve : LowerCurve, channel.run.dafSlot);
    const ScanChannelInfo lower = Reference(daf, LowerCurve, channel.run.dafSlot);
    const bool checked = tolerances.checked && !daf.checkingSuspended && upper.IsValid() && lower.IsValid();
    return {MakeBand(upper.value, tolerances.highOffset, tolerances.percent.Has(DAFPercent::High), checked),
            MakeBand(lower.value, tolerances.lowOffset, tolerances.percent.Has(DAFPercent::Low), checked)};
}

void StoreBands(CProject& project, int slot, const Bands& bands)
{
    DAFState& daf = project.daf;
    const auto row = static_cast<std::size_t>(project.history.rings[ScanHistory::ShortTerm].writePosition);
    const std::size_t offset = (row * daf.channelCount + slot) * BandsPerChannel * ValueSlotSize;
    if (offset + BandsPerChannel * ValueSlotSize > daf.bands.size())
        return;
    StoreValueSlot(&daf.bands[offset], bands.upper);
    StoreValueSlot(&daf.bands[offset + ValueSlotSize], bands.lower);
}

} // namespace

bool TestAlarmBand(CProject& project, TimeValue scanTime, const Channel& channel, AlarmType type)
{
    const DAFInfo* file = ActiveFile(project);
    if (!file || !channel.run.inDAF)
        return false;
    const Bands bands = ComputeBands(project.daf, *file, channel, scanTime - LiveCurveStart(project));
    StoreBands(project, channel.run.dafSlot, bands);

    const ScanChannelInfo value = channel.run.current;
    if (type == ALARM_TYPE_H) {
        return bands.upper.IsValid() &&
               (value.IsValid() ? value.value >= bands.upper.value : value.Status() == ValueStatus::Overflow);
    }
    return type == ALARM_TYPE_L && bands.lower.IsValid() &&
           (value.IsValid() ? value.value <= bands.lower.value : value.Status() == ValueStatus::Underflow);
}
