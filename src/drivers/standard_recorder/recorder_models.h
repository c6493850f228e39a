#pragma once

// The four command sets of the standard recorders, each named for the type that leads its family. Any thread.

#include "drivers/kit/recorder/channel_list.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_types.h"

#include <vector>

/// All that the driver serves.
const std::vector<DeviceType>& YRecorderTypes();

/// The µR and VR recorders.
inline bool IsUR1000Family(DeviceType type)
{
    return IsInFamilies(type, {DeviceType::UR1000});
}

/// How a model tells its channels.
struct YRecorderLayout {
    ChannelLineColumns channelLine;
    int bytesBeforeValue = 4; ///< Of a channel in a scan: its number and its alarms.
    int numberOffset = 0;
    bool wideAlarms = true; ///< Of four levels, not two.
    bool bigEndianValues = false;
    std::uint16_t overflow = 0x7E7E; ///< The raw values from this one to `underflow` are none.
    std::uint16_t underflow = 0x8181;
};

const YRecorderLayout& YRecorderLayoutOf(DeviceType type);

/// By the channel's position, from 0. The HR2500 counts in groups of sixty: "060" is followed by "101".
QString YRecorderChannelName(DeviceType type, int channel);

/// Texts for `StringToDevice`.
QByteArray BuildYRecorderDataRequest(const DeviceSettings& device);
QByteArray BuildYRecorderUnitRequest(const DeviceSettings& device);
/// The settings of the channels from `first` to `last`, which count from 0.
QByteArray BuildYRecorderSetupRequest(DeviceType type, int first, int last);
