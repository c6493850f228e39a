#pragma once

// The recorder's block of scans. Any thread.

#include "drivers/kit/recorder/recorder_block.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/scan_record.h"

/// Reads the scans of a whole block one after another.
class DXScanReader {
public:
    /// It has no scans when its size is not that of the channel table's values.
    DXScanReader(QByteArrayView block, const DeviceInterfaceData& device);

    /// The size of a block with so many.
    static qsizetype BlockSize(const DeviceInterfaceData& device, int scans);

    bool Fits() const { return m_fits; }
    int Count() const { return m_count; }

    /// Begins the next scan. Nothing for a time that does not exist.
    std::optional<TimeValue> TakeTime();

    struct Entry {
        DeviceScanValue value;
        std::uint16_t alarmWord = 0;
    };
    /// For each channel of the table, in its order.
    Entry TakeEntry(const DeviceChannelInfo& channel);

private:
    RecorderBlockReader m_reader;
    const DeviceType m_type;
    int m_count = 0;
    bool m_fits = false;
};
