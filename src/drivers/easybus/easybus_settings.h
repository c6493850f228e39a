#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

struct EBChannelInfo {
    bool active = true;
    int type = 0;
    int unit = 0;
    QString name = {};
    int spare = 0; ///< Of the stored lines.
};

/// A module, as it describes itself.
struct EBDeviceSettings : DriverData {
    static constexpr int LoggerModeBits = 0xE000;

    QString idText;
    QString serialNumber; ///< Stored with the device, not in its lines.
    bool hasLogger = false;
    std::vector<EBChannelInfo> channels;

    // Not stored.
    bool isMainModule = true; ///< Else it is one channel of a device with several.
    int channelOffset = 1;    ///< Of such a channel.
    int loggerConfiguration = 0;

    int ActiveChannelCount() const
    {
        return static_cast<int>(std::ranges::count(channels, true, &EBChannelInfo::active));
    }
    bool IsSameModule(const EBDeviceSettings& other) const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
