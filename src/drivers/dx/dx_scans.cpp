#include "drivers/dx/dx_scans.h"

#include "drivers/dx/dx_identification.h"

#include <cmath>

namespace {

constexpr int FlagsOffset = 8;
constexpr int CountOffset = 12;
constexpr int BytesBehindCount = 2;
constexpr int HeadSize = 16;
constexpr int ChecksumSize = 2;
constexpr int TimeSize = 10;
constexpr int BytesBehindTime = 2;

constexpr int EntryHeadSize = 4;
constexpr int CXEntryHeadSize = 6;
constexpr int AlarmSize = 2;
constexpr int CXAlarmSize = 4;

constexpr std::uint16_t NoValue = 0x8002;

int EntryHeadSizeOf(DeviceType type)
{
    return IsCX(type) ? CXEntryHeadSize : EntryHeadSize;
}

qsizetype ScanSize(const DeviceInterfaceData& device)
{
    qsizetype size = TimeSize;
    for (const DeviceChannelInfo& channel : device.channelInfo)
        size += EntryHeadSizeOf(device.type) + (channel.kind == DXValue32 ? 4 : 2);
    return size;
}

std::uint16_t AlarmWordOf(QByteArrayView alarms)
{
    if (alarms.size() == CXAlarmSize)
        return MakeAlarmWord(alarms[1], alarms[0], alarms[3], alarms[2]);
    return alarms.size() == AlarmSize ? MapAlarmNibbles(LoadLe<std::uint16_t>(alarms.data())) : 0;
}

DeviceScanValue MakeValue(ValueStatus status, double value)
{
    if (status == ValueStatus::Valid && !(std::abs(value) <= std::numeric_limits<float>::max()))
        status = ValueStatus::Error;
    return {status, status == ValueStatus::Valid ? static_cast<float>(value) : 0};
}

double FromLogScale(const DeviceChannelInfo& channel, double raw)
{
    const double share = (raw - channel.rawLow) / (channel.rawHigh - channel.rawLow);
    return std::pow(10.0, channel.scaledLow + (channel.scaledHigh - channel.scaledLow) * share);
}

} // namespace

DXScanReader::DXScanReader(QByteArrayView block, const DeviceInterfaceData& device)
    : m_reader(block, RecorderBlockReader::OrderOf(block.size() > FlagsOffset ? block[FlagsOffset] : '\0')),
      m_type(device.type)
{
    m_reader.Skip(CountOffset);
    m_count = m_reader.Get<std::uint16_t>();
    m_reader.Skip(BytesBehindCount);
    m_fits = m_reader && block.size() == BlockSize(device, m_count);
}

qsizetype DXScanReader::BlockSize(const DeviceInterfaceData& device, int scans)
{
    return HeadSize + scans * ScanSize(device) + ChecksumSize;
}

std::optional<TimeValue> DXScanReader::TakeTime()
{
    const std::optional<TimeValue> time = m_reader.GetTime();
    m_reader.Skip(BytesBehindTime);
    return time;
}

DXScanReader::Entry DXScanReader::TakeEntry(const DeviceChannelInfo& channel)
{
    const int alarmSize = IsCX(m_type) ? CXAlarmSize : AlarmSize;
    m_reader.Skip(EntryHeadSizeOf(m_type) - alarmSize);
    Entry entry{.alarmWord = AlarmWordOf(m_reader.Take(alarmSize))};
    if (channel.kind == DXValue32) {
        const auto raw = m_reader.Get<std::uint32_t>();
        entry.value = MakeValue(RecorderValueStatus32(raw), static_cast<std::int32_t>(raw) / double{channel.factor});
    } else {
        const auto raw = m_reader.Get<std::uint16_t>();
        const ValueStatus status = raw == NoValue ? ValueStatus::NoData : RecorderValueStatus16(raw);
        const auto number = static_cast<std::int16_t>(raw);
        const double scaled = number / double{channel.factor};
        entry.value = MakeValue(
            status, channel.kind == DXLogScale16 ? FromLogScale(channel, IsLargeDX(m_type) ? number : scaled) : scaled);
    }
    return channel.used ? entry : Entry();
}
