#pragma once

// An MW100 measures in one or two groups, each at a rate of its own. Any thread.

#include "drivers/mx_mw/mw/mw_settings.h"

/// One group, as a request names it.
struct MWScanGroup {
    int number = 1;      ///< As the unit counts.
    int rate = 0;        ///< Position in `MXSampleMilliseconds`.
    double interval = 0; ///< Seconds.
    QByteArray firstChannel;
    QByteArray lastChannel;
    /// Those that are switched on, by their places in the scan record.
    std::vector<int> places = {};
};

/// What does not change while a measurement runs.
class MWScanGroups {
public:
    /// With the channel table, from which the channels that are switched off are known.
    MWScanGroups(const MWDeviceConfig& settings, const std::vector<DeviceChannelInfo>& channels);

    /// The first is the faster one.
    std::vector<MWScanGroup> groups;
    int inputCount = 0;
    QByteArray lastChannel;
    int channelCount = 0; ///< In the reply with the latest values: also the channels that are switched off.

    /// Of a channel number in a reply, where the math channels begin at 101; -1 for one that does not exist.
    int PlaceOf(int channel) const;

private:
    std::array<int, MXLastChannel + 1> m_places;
    int m_mathChannels = 0;
};

/// Whether the module's channels belong to the first group.
bool IsInFirstMWGroup(const MWDeviceConfig& settings, int slot);
/// One or two; and the rate of each.
std::vector<int> MWGroupRates(const MWDeviceConfig& settings);
