#pragma once

#include "engine/devices/table/device_interface_data.h"

class LocalLinesReader;
class LocalLinesWriter;

/// A measurement channel that the sensor offers.
struct UMBChannelInfo {
    int number = 0;
    QString name;
    QString unit;
    int dataType = 0;
    bool isPicked = false; ///< Recorded.
};

struct UMBDeviceSettings : DriverData {
    static constexpr int LastClass = 8;

    int deviceClass = 0; ///< 0: unknown.
    std::vector<UMBChannelInfo> channels;

    /// In the order of the scan record.
    std::vector<UMBChannelInfo> PickedChannels() const;
    bool HasSameChannels(const UMBDeviceSettings& other) const;
    /// Those that are picked stay so.
    void TakeChannels(const UMBDeviceSettings& fresh);

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
