#pragma once

// The record in which a driver delivers one scan: the time as a double, then for each channel a status byte and a
// float, little-endian and unaligned. A record belongs to the thread that polls its device.

#include "common/numbers/value_status.h"

#include <cstdint>
#include <span>
#include <vector>

/// The scans that a driver hands to the measurement thread.
struct DeviceScans {
    int scanChannelCount = 0; ///< Values in a record.
    int bytesPerScan = 0;
    int scanCount = 1; ///< Records delivered, the oldest first.
    std::vector<std::uint8_t> scanValues;
    int statusBytesPerScan = 0;
    std::vector<std::uint16_t> scanStatusValues; ///< The instrument's alarm word for each value; may be empty.
    double deviceScanInterval = 0;               ///< Seconds between two records; 0: the project's interval.
};

using ScanRecord = std::span<std::uint8_t>;
using ConstScanRecord = std::span<const std::uint8_t>;

inline constexpr int ScanTimeSize = 8;
inline constexpr int ScanValueSize = 5;

/// Also the offset of the channel with that index.
constexpr int ScanRecordSize(int channels)
{
    return ScanTimeSize + channels * ScanValueSize;
}

/// Makes room for `capacity` records in which no channel has a value yet. None counts as delivered.
void AllocateScanRecords(DeviceScans& device, int channels, int capacity = 1);
void FreeScanRecords(DeviceScans& device);
/// Empty when the device has no such record.
ScanRecord GetScanRecord(DeviceScans& device, int scan);
/// The alarm words that go with it; empty when there are none.
std::span<std::uint16_t> GetScanStatusValues(DeviceScans& device, int scan);

// Both ignore a place that the record does not have.
void SetScanTime(ScanRecord record, double time);
void SetScanValue(ScanRecord record, int channel, ValueStatus status, float value);

struct DeviceScanValue {
    ValueStatus status = ValueStatus::NoData;
    float value = 0;
};

/// 0 for an empty record.
double GetScanTime(ConstScanRecord record);
/// The five bytes of a channel; empty when the record does not have it.
inline ConstScanRecord GetScanValueBytes(ConstScanRecord record, int channel)
{
    if (channel < 0 || static_cast<std::size_t>(ScanRecordSize(channel + 1)) > record.size())
        return {};
    return record.subspan(ScanRecordSize(channel), ScanValueSize);
}
/// Without the flag bits of the status byte. A channel that the record does not have has no value.
DeviceScanValue GetScanValue(ConstScanRecord record, int channel);
