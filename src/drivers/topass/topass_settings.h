#pragma once

#include "drivers/topass/topass_report.h"
#include "engine/devices/table/device_interface_data.h"

class LocalLinesReader;
class LocalLinesWriter;

/// The sub-devices and channels that the user has taken over from the unit. Channel n of the device is the nth of all.
struct ToPassDeviceList : DriverData {
    std::vector<ToPassDeviceInfo> devices;

    int ChannelCount() const;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
