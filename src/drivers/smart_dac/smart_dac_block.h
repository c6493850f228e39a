#pragma once

// The scans in a data block of the recorder. Any thread; nothing allocates.

#include "drivers/kit/recorder/recorder_block.h"
#include "engine/devices/table/device_interface_data.h"

/// The largest block with so many scans.
int SmartDacBlockSize(int scans, int channels);

struct SmartDacValue {
    ValueStatus status = ValueStatus::NoData;
    float value = 0;
    std::uint16_t alarms = 0;
};

/// Begin each scan with `NextScan`, then take `NextValue` for the channels up to the last used one, in their order.
class SmartDacBlockReader {
public:
    /// `block` is complete.
    SmartDacBlockReader(QByteArrayView block, const std::vector<DeviceChannelInfo>& channels);

    /// False when the block has no scan, or not the room that its scans need.
    explicit operator bool() const { return m_scanCount > 0; }
    int ScanCount() const { return m_scanCount; }
    /// The channels from the first to the last used one.
    int ChannelCount() const { return m_channelCount; }

    /// Nothing for a time that does not exist.
    std::optional<TimeValue> NextScan();
    SmartDacValue NextValue();

private:
    const std::vector<DeviceChannelInfo>& m_channels;
    RecorderBlockReader m_scans;
    RecorderBlockReader m_values{{}};
    int m_scanCount = 0;
    int m_channelCount = 0;
    int m_channel = 0;
    qsizetype m_scanSize = 0;
    bool m_listsSkippedChannels = false;
};
