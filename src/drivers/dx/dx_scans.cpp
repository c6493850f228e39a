#include "drivers/dx/dx_scans.h"

#include "drivers/dx/dx_identification.h"

#include <cmath>

namespace {

constexpr int FlagsOffset = 8;
constexpr int CXEntryHeadSize = 6;
constexpr int AlarmOffset = 2;
constexpr int CXAlarmSize = 4;
constexpr std::uint16_t NoValue = 0x8002;

int EntryHeadSizeOf(DeviceType type)
{
    return IsCX(type) ? CXEntryHeadSize : RecorderScanReader::UsualEntryHeadSize;
}

std::uint16_t AlarmWordOf(QByteArrayView alarms)
{
    return alarms.size() == CXAlarmSize ? MakeAlarmWord(alarms[1], alarms[0], alarms[3], alarms[2])
                                        : MapAlarmNibbles(LoadLe<std::uint16_t>(alarms.data()));
}

double FromLogScale(const DeviceChannelInfo& channel, double raw)
{
    const double share = (raw - channel.rawLow) / (channel.rawHigh - channel.rawLow);
    return std::pow(10.0, channel.scaledLow + (channel.scaledHigh - channel.scaledLow) * share);
}

} // namespace

DXScanReader::DXScanReader(QByteArrayView block, const DeviceInterfaceData& device)
    : RecorderScanReader(block, device.channelInfo,
                         RecorderBlockReader::OrderOf(block.size() > FlagsOffset ? block[FlagsOffset] : '\0'),
                         EntryHeadSizeOf(device.type)),
      m_type(device.type)
{
}

qsizetype DXScanReader::BlockSize(const DeviceInterfaceData& device, int scans)
{
    return RecorderScanReader::BlockSize(device.channelInfo, scans, EntryHeadSizeOf(device.type));
}

RecorderScanReader::Entry DXScanReader::MakeEntry(const DeviceChannelInfo& channel, QByteArrayView head,
                                                  std::int32_t raw) const
{
    Entry entry{.alarmWord = AlarmWordOf(head.sliced(AlarmOffset))};
    const double scaled = raw / double{channel.factor};
    if (channel.kind == DXValue32) {
        entry.value = MakeValue(RecorderValueStatus32(static_cast<std::uint32_t>(raw)), scaled);
        return entry;
    }
    const auto bits = static_cast<std::uint16_t>(raw);
    const ValueStatus status = bits == NoValue ? ValueStatus::NoData : RecorderValueStatus16(bits);
    entry.value = MakeValue(
        status, channel.kind == DXLogScale16 ? FromLogScale(channel, IsLargeDX(m_type) ? raw : scaled) : scaled);
    return entry;
}
