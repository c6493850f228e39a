#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <array>

/// In the order of the channels. A thermometer that does not read one of them still has the channel.
inline constexpr std::array CTChannelNames{"Target", "Head", "Box"};

struct CTDeviceSettings : DriverData {
    std::array<bool, CTChannelNames.size()> channelRead = {true};

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
