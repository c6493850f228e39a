#include "drivers/mx_mw/mw/mw_block.h"

namespace {

constexpr int HeadSize = 12;
constexpr int FlagsOffset = 4;
constexpr int RangeOffset = 20;
constexpr int RecordHeadSize = 16;
constexpr int TimeSize = 8;
constexpr int ChecksumSize = 2;
constexpr int StoredHeadSize = 16; ///< With the number of records.
constexpr int LatestValueSize = 8;
constexpr int StoredValueSize = 12;
constexpr int LevelCount = 4;
constexpr int NibbleBits = 4;
constexpr double MillisecondsPerSecond = 1000;

std::endian OrderOf(QByteArrayView block)
{
    return block.size() > FlagsOffset ? RecorderBlockReader::OrderOf(block[FlagsOffset]) : std::endian::big;
}

/// Two levels in a byte, the first in its low half.
std::uint16_t LatestAlarms(QByteArrayView bytes)
{
    return MakeAlarmWord(bytes[0], bytes[0] >> NibbleBits, bytes[1], bytes[1] >> NibbleBits);
}

/// One byte for each level that is in use.
std::uint16_t StoredAlarms(QByteArrayView bytes)
{
    constexpr int InUse = 0x10;
    std::array<int, LevelCount> codes{};
    qsizetype at = 0;
    for (int& code : codes) {
        if (at < bytes.size() && (bytes[at] & InUse) != 0)
            code = bytes[at++];
    }
    return MakeAlarmWord(codes[0], codes[1], codes[2], codes[3]);
}

} // namespace

MWRecordRange MWRecordRange::Parse(QByteArrayView reply)
{
    RecorderBlockReader reader(reply);
    reader.Skip(RangeOffset);
    const auto oldest = reader.Get<std::int64_t>();
    const auto newest = reader.Get<std::int64_t>();
    return {std::max<std::int64_t>(oldest, 0), std::max<std::int64_t>(newest, 0)};
}

qsizetype MWLatestValuesSize(int channels)
{
    return HeadSize + RecordHeadSize + qsizetype{channels} * LatestValueSize + ChecksumSize;
}

qsizetype MWStoredRecordsSize(int channels, int records)
{
    return HeadSize + StoredHeadSize + (RecordHeadSize + qsizetype{channels} * StoredValueSize) * records +
           ChecksumSize;
}

MWBlockReader MWBlockReader::LatestValues(QByteArrayView block, const MWScanGroups& groups,
                                          const std::vector<DeviceChannelInfo>& channels)
{
    return {block, groups, channels, groups.channelCount, false};
}

MWBlockReader MWBlockReader::StoredRecords(QByteArrayView block, const MWScanGroups& groups, const MWScanGroup& group,
                                           const std::vector<DeviceChannelInfo>& channels)
{
    return {block, groups, channels, static_cast<int>(group.places.size()), true};
}

MWBlockReader::MWBlockReader(QByteArrayView block, const MWScanGroups& groups,
                             const std::vector<DeviceChannelInfo>& channels, int channelCount, bool isStored)
    : m_reader(block, OrderOf(block)), m_groups(groups), m_channels(channels), m_channelCount(channelCount),
      m_isStored(isStored)
{
    m_reader.Skip(HeadSize);
    if (isStored) {
        m_reader.Skip(8);
        m_records = static_cast<std::uint16_t>(m_reader.Get<std::uint32_t>());
        m_reader.Skip(4);
    }
    // With other channels than expected, every value behind the first record would be a wrong one.
    const qsizetype size = isStored ? MWStoredRecordsSize(channelCount, m_records) : MWLatestValuesSize(channelCount);
    m_fits = block.size() == size || block.size() == size - ChecksumSize;
}

std::optional<TimeValue> MWBlockReader::NextRecord()
{
    // They have the byte order of the block.
    RecorderBlockReader milliseconds = m_reader;
    milliseconds.Skip(TimeSize - 2);
    const double fraction = m_isStored ? milliseconds.Get<std::uint16_t>() / MillisecondsPerSecond : 0;
    const std::optional<TimeValue> time = m_reader.GetTime(false);
    m_reader.Skip(RecordHeadSize - TimeSize);
    return time && fraction < 1 && m_reader ? std::optional(*time + fraction) : std::nullopt;
}

MWValue MWBlockReader::NextValue()
{
    MWValue value;
    value.place = m_groups.PlaceOf(m_reader.Get<std::uint16_t>());
    if (m_isStored)
        m_reader.Skip(2);
    const QByteArrayView alarms = m_reader.Take(m_isStored ? LevelCount : LevelCount / 2);
    const auto raw = m_reader.Get<std::int32_t>();
    if (!m_reader)
        return {};
    if (value.place < 0 || value.place >= std::ssize(m_channels) || !m_channels[value.place].used)
        return value;
    value.alarms = m_isStored ? StoredAlarms(alarms) : LatestAlarms(alarms);
    value.status = RecorderValueStatus32(static_cast<std::uint32_t>(raw));
    if (value.status == ValueStatus::Valid)
        value.value = static_cast<float>(raw / double{m_channels[value.place].factor});
    return value;
}

void MWSlowRecords::Clear()
{
    m_times.clear();
    m_values.clear();
    m_current = 0;
}

bool MWSlowRecords::Add(MWBlockReader& reader)
{
    if (!reader)
        return false;
    for (int record = 0; record < reader.RecordCount(); ++record) {
        const std::optional<TimeValue> time = reader.NextRecord();
        if (!time)
            return false;
        m_times.push_back(*time);
        for (int channel = 0; channel < reader.ChannelCount(); ++channel) {
            m_values.push_back(reader.NextValue());
            if (m_values.back().place < 0)
                return false;
        }
    }
    return true;
}

std::span<const MWValue> MWSlowRecords::At(TimeValue time)
{
    constexpr double SameTime = 1e-4;
    if (m_times.empty())
        return {};
    while (m_current + 1 < m_times.size() && m_times[m_current + 1] <= time + SameTime)
        ++m_current;
    const std::size_t channels = m_values.size() / m_times.size();
    return std::span(m_values).subspan(m_current * channels, channels);
}
