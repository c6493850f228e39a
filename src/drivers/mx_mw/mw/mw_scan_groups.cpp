#include "drivers/mx_mw/mw/mw_scan_groups.h"

#include "common/format.h"

#include <algorithm>

namespace {

constexpr int FirstMathChannel = 101;
constexpr double MillisecondsPerSecond = 1000;

bool UsesRate(const MWDeviceConfig& settings, bool second)
{
    return (!second && settings.mathFound > 0) ||
           std::ranges::any_of(settings.modules, [second](const MXEquipment::Module& module) {
               return MXIsInputModule(module.kind) && module.usesSecondRate == second;
           });
}

} // namespace

std::vector<int> MWGroupRates(const MWDeviceConfig& settings)
{
    if (!UsesRate(settings, true))
        return {settings.firstRate};
    if (!UsesRate(settings, false))
        return {settings.secondRate};
    return {settings.secondRate, settings.firstRate};
}

bool IsInFirstMWGroup(const MWDeviceConfig& settings, int slot)
{
    return settings.modules[slot].usesSecondRate || MWGroupRates(settings).size() == 1;
}

MWScanGroups::MWScanGroups(const MWDeviceConfig& settings, const std::vector<DeviceChannelInfo>& channels)
    : inputCount(settings.InputChannelCount())
{
    for (const int rate : MWGroupRates(settings))
        groups.push_back(
            {static_cast<int>(groups.size()) + 1, rate, MXSampleMilliseconds[rate] / MillisecondsPerSecond});
    const auto add = [&](MWScanGroup& group, const QByteArray& name, int place) {
        if (group.firstChannel.isEmpty())
            group.firstChannel = name;
        group.lastChannel = lastChannel = name;
        if (place >= std::ssize(channels) || channels[place].used)
            group.places.push_back(place);
    };

    m_places.fill(-1);
    int place = 0;
    for (const int channel : settings.InputChannels()) {
        const bool isFirst = IsInFirstMWGroup(settings, MXSlotOfChannel(channel));
        add(isFirst ? groups.front() : groups.back(), FormatBytes("%02d", channel), place);
        m_places[channel] = place++;
    }
    channelCount = inputCount;
    if (settings.mathFound <= 0)
        return;
    m_mathChannels = settings.mathChannels;
    channelCount += m_mathChannels;
    for (int channel = 1; channel <= m_mathChannels; ++channel)
        add(groups.back(), FormatBytes("A%03d", channel), place++);
}

int MWScanGroups::PlaceOf(int channel) const
{
    if (MXIsChannelNumber(channel))
        return m_places[channel];
    const int math = channel - FirstMathChannel;
    return math >= 0 && math < m_mathChannels ? inputCount + math : -1;
}
