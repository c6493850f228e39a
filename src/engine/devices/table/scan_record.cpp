#include "engine/devices/table/scan_record.h"

#include "common/binary_io.h"

namespace {

template <class T>
std::span<T> NthPart(std::vector<T>& buffer, int index, std::size_t size)
{
    if (index < 0 || (index + std::size_t{1}) * size > buffer.size())
        return {};
    return std::span(buffer).subspan(index * size, size);
}

} // namespace

void AllocateScanRecords(DeviceScans& device, int channels, int capacity)
{
    device.scanChannelCount = std::max(channels, 0);
    device.bytesPerScan = ScanRecordSize(device.scanChannelCount);
    device.scanCount = 0;
    device.scanValues.assign(static_cast<std::size_t>(device.bytesPerScan) * std::max(capacity, 1), 0);
    device.scanStatusValues.clear();
    device.statusBytesPerScan = 0;
    for (int scan = 0; scan < std::max(capacity, 1); ++scan) {
        for (int channel = 0; channel < channels; ++channel)
            SetScanValue(GetScanRecord(device, scan), channel, ValueStatus::NoData, 0);
    }
}

void FreeScanRecords(DeviceScans& device)
{
    device.scanCount = 0;
    device.scanValues = std::vector<std::uint8_t>();
    device.scanStatusValues = std::vector<std::uint16_t>();
}

ScanRecord GetScanRecord(DeviceScans& device, int scan)
{
    return NthPart(device.scanValues, scan, device.bytesPerScan);
}

std::span<std::uint16_t> GetScanStatusValues(DeviceScans& device, int scan)
{
    return NthPart(device.scanStatusValues, scan, device.statusBytesPerScan / sizeof(std::uint16_t));
}

void SetScanTime(ScanRecord record, double time)
{
    if (record.size() >= ScanTimeSize)
        StoreLe(record.data(), time);
}

void SetScanValue(ScanRecord record, int channel, ValueStatus status, float value)
{
    if (GetScanValueBytes(record, channel).empty())
        return;
    std::uint8_t* const slot = &record[ScanRecordSize(channel)];
    slot[0] = StatusByte(status);
    StoreLe(slot + 1, value);
}

double GetScanTime(ConstScanRecord record)
{
    return record.size() >= ScanTimeSize ? LoadLe<double>(record.data()) : 0;
}

DeviceScanValue GetScanValue(ConstScanRecord record, int channel)
{
    const ConstScanRecord slot = GetScanValueBytes(record, channel);
    if (slot.empty())
        return {};
    return {StatusOf(slot[0]), LoadLe<float>(&slot[1])};
}
