#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <vector>

struct T6000ChannelInfo {
    QString type;
    QString unit;

    bool operator==(const T6000ChannelInfo&) const = default;
};

struct T6000Settings : DriverData {
    QString serial;
    std::vector<T6000ChannelInfo> channels; ///< In the order of the transmitter's reply.

    /// The units may have been switched at the transmitter.
    bool HasSameTypes(const T6000Settings& other) const;
    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};
