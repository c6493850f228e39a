#include "drivers/smart_dac/smart_dac_block.h"

#include <cmath>

namespace {

constexpr int ScanCountOffset = 16;
constexpr int HeadSize = 20;
constexpr int ChecksumSize = 2;
constexpr int ScanHeadSize = 16;
constexpr int TimeSize = 8;
constexpr int ValueSize = 12;

constexpr int IntegerKind = 0x10;
constexpr int KindMask = 0xF0;

ValueStatus MarkerOf(int status)
{
    switch (status) {
    case 0:
        return ValueStatus::Valid;
    case 1:
        return ValueStatus::NoData;
    case 2:
        return ValueStatus::Overflow;
    case 3:
        return ValueStatus::Underflow;
    case 16:
        return ValueStatus::MMM;
    default:
        return ValueStatus::Error;
    }
}

} // namespace

int SmartDacBlockSize(int scans, int channels)
{
    return HeadSize + scans * (ScanHeadSize + channels * ValueSize) + ChecksumSize;
}

SmartDacBlockReader::SmartDacBlockReader(QByteArrayView block, const std::vector<DeviceChannelInfo>& channels)
    : m_channels(channels), m_scans(block)
{
    const auto lastUsed = std::find_if(channels.rbegin(), channels.rend(), [](const auto& each) { return each.used; });
    m_channelCount = static_cast<int>(channels.rend() - lastUsed);
    m_scans.Skip(ScanCountOffset);
    const int announced = m_scans.Get<std::uint16_t>();
    m_scans.Skip(HeadSize - ScanCountOffset - static_cast<int>(sizeof(std::uint16_t)));
    if (!m_scans || announced == 0)
        return;
    m_scanSize = (m_scans.Remaining() - ChecksumSize) / announced;
    // Blocks from the recorder's memory leave out the skipped channels, those of the newest scan do not.
    const qsizetype values = (m_scanSize - ScanHeadSize) / ValueSize;
    m_listsSkippedChannels = values >= m_channelCount;
    const auto needed =
        m_listsSkippedChannels ? m_channelCount : std::ranges::count(channels, true, &DeviceChannelInfo::used);
    if (m_scanSize >= ScanHeadSize && values >= needed)
        m_scanCount = announced;
}

std::optional<TimeValue> SmartDacBlockReader::NextScan()
{
    m_values = RecorderBlockReader(m_scans.Take(m_scanSize));
    m_channel = 0;
    const std::optional<TimeValue> time = m_values.GetTime();
    m_values.Skip(ScanHeadSize - TimeSize);
    return time;
}

SmartDacValue SmartDacBlockReader::NextValue()
{
    const DeviceChannelInfo& channel = m_channels[m_channel++];
    if (!channel.used) {
        if (m_listsSkippedChannels)
            m_values.Skip(ValueSize);
        return {};
    }
    const bool isInteger = (m_values.Get<std::uint8_t>() & KindMask) == IntegerKind;
    SmartDacValue taken{.status = MarkerOf(m_values.Get<std::uint8_t>())};
    m_values.Skip(2);
    const int first = m_values.Get<std::uint8_t>();
    const int second = m_values.Get<std::uint8_t>();
    const int third = m_values.Get<std::uint8_t>();
    taken.alarms = MakeAlarmWord(first, second, third, m_values.Get<std::uint8_t>());
    const float value =
        isInteger ? static_cast<float>(m_values.Get<std::int32_t>()) / channel.factor : m_values.Get<float>();
    if (taken.status == ValueStatus::Valid && !std::isfinite(value))
        taken.status = ValueStatus::Error;
    if (taken.status == ValueStatus::Valid)
        taken.value = value;
    return taken;
}
