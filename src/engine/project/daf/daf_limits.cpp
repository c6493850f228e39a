#include "engine/project/daf/daf_limits.h"

#include "engine/project/model/state/daf_state.h"

#include <algorithm>

const DAFZoneInfo* FindDAFZone(const DAFInfo& file, double elapsed)
{
    const auto zone = std::partition_point(file.zones.begin(), file.zones.end(),
                                           [&](const DAFZoneInfo& each) { return each.end <= elapsed; });
    if (zone != file.zones.end())
        return &*zone;
    return !file.zones.empty() && file.zones.back().end == elapsed ? &file.zones.back() : nullptr;
}

const DAFChannelInfo* FindDAFTolerances(const DAFZoneInfo* zone, int position)
{
    const bool checked = zone && position < std::ssize(zone->channels) && zone->channels[position].checked;
    return checked ? &zone->channels[position] : nullptr;
}

float DAFBandValue(const DAFChannelInfo& tolerances, DAFSide side, float reference)
{
    const bool upper = side == DAFSide::Upper;
    const float offset = upper ? tolerances.highOffset : tolerances.lowOffset;
    return reference +
           (tolerances.percent.Has(upper ? DAFPercent::High : DAFPercent::Low) ? reference * offset / 100 : offset);
}

ScanChannelInfo DAFReference(const DAFState& daf, const DAFBufferSet& set, int curve, int sample, int slot)
{
    const std::vector<std::uint8_t>& values = set.values[curve];
    const std::size_t offset = (static_cast<std::size_t>(sample) * daf.channelCount + slot) * ValueSlotSize;
    return offset + ValueSlotSize <= values.size() ? LoadValueSlot(&values[offset])
                                                   : ScanChannelInfo::WithStatus(ValueStatus::NoData);
}
