#include "drivers/kit/recorder/recorder_scans.h"

#include "common/numbers/number_scanner.h"

#include <cmath>

namespace {

constexpr int CountOffset = 12;
constexpr int BytesBehindCount = 2;
constexpr int HeadSize = 16;
constexpr int ChecksumSize = 2;
constexpr int TimeSize = 10;
constexpr int BytesBehindTime = 2;
constexpr int AlarmOffset = 2;

int TakeCount(RecorderBlockReader& reader)
{
    reader.Skip(CountOffset);
    return reader.Get<std::uint16_t>();
}

} // namespace

RecorderScanReader::RecorderScanReader(QByteArrayView block, const RecorderChannelTable& table, std::endian order,
                                       int entryHeadSize)
    : m_reader(block, order), m_entryHeadSize(entryHeadSize), m_count(TakeCount(m_reader))
{
    m_reader.Skip(BytesBehindCount);
    m_fits = m_reader && block.size() == BlockSize(table, m_count, entryHeadSize);
}

qsizetype RecorderScanReader::BlockSize(const RecorderChannelTable& table, int scans, int entryHeadSize)
{
    qsizetype scanSize = TimeSize;
    for (const DeviceChannelInfo& channel : table)
        scanSize += entryHeadSize + (channel.kind == RecorderValue32 ? 4 : 2);
    return HeadSize + scans * scanSize + ChecksumSize;
}

RecorderBlockState RecorderScanReader::Judge(QByteArrayView received, const RecorderChannelTable& table,
                                             std::endian order, int mostScans)
{
    using enum RecorderBlockState;
    if (!received.startsWith("EB"))
        return JudgeRecorderBlock(received, 0);
    RecorderBlockReader reader(received, order);
    const int count = TakeCount(reader);
    if (!reader)
        return Incomplete;
    const qsizetype size = BlockSize(table, count);
    if (count > mostScans || received.size() > size)
        return Garbled;
    return received.size() == size ? Complete : Incomplete;
}

std::optional<TimeValue> RecorderScanReader::TakeTime()
{
    const std::optional<TimeValue> time = m_reader.GetTime();
    m_reader.Skip(BytesBehindTime);
    return time;
}

RecorderScanReader::Entry RecorderScanReader::TakeEntry(const DeviceChannelInfo& channel)
{
    const QByteArrayView head = m_reader.Take(m_entryHeadSize);
    const std::int32_t raw =
        channel.kind == RecorderValue32 ? m_reader.Get<std::int32_t>() : m_reader.Get<std::int16_t>();
    return channel.used && m_reader ? MakeEntry(channel, head, raw) : Entry();
}

RecorderScanReader::Entry RecorderScanReader::MakeEntry(const DeviceChannelInfo& channel, QByteArrayView head,
                                                        std::int32_t raw) const
{
    const ValueStatus status = channel.kind == RecorderValue32 ? RecorderValueStatus32(static_cast<std::uint32_t>(raw))
                                                               : RecorderValueStatus16(static_cast<std::uint16_t>(raw));
    return {MakeValue(status, raw / double{channel.factor}),
            MapAlarmNibbles(LoadLe<std::uint16_t>(head.data() + AlarmOffset))};
}

DeviceScanValue RecorderScanReader::MakeValue(ValueStatus status, double value)
{
    if (status == ValueStatus::Valid && !(std::abs(value) <= std::numeric_limits<float>::max()))
        status = ValueStatus::Error;
    return {status, status == ValueStatus::Valid ? static_cast<float>(value) : 0};
}

std::optional<double> ParseScanInterval(const QByteArray& answer)
{
    constexpr QByteArrayView Key = "XV";
    constexpr double MillisecondsPerSecond = 1000;
    int number = 0;
    if (!answer.startsWith(Key) || !NumberScanner(QByteArrayView(answer).sliced(Key.size())).Read(number) ||
        number <= 0)
        return std::nullopt;
    const bool inMilliseconds = answer.split(',').front().toUpper().contains("MS");
    return inMilliseconds ? number / MillisecondsPerSecond : number;
}

SteppedPoll::Reply RecorderPoll::StoreScans(const DriverCall& call, RecorderScanReader& scans)
{
    if (!scans.Fits())
        return Reply::Invalid;
    const RecorderChannelTable& table = call.device.channelInfo;
    for (int scan = 0; scan < scans.Count(); ++scan) {
        const std::optional<TimeValue> time = scans.TakeTime();
        const std::optional<TimedRecord> record = time ? AddRecord(call, *time) : std::nullopt;
        if (!record)
            return Reply::Invalid;
        for (int channel = 0; channel < std::ssize(table); ++channel) {
            const RecorderScanReader::Entry entry = scans.TakeEntry(table[channel]);
            SetScanValue(record->values, channel, entry.value.status, entry.value.value);
            if (channel < std::ssize(record->alarmWords))
                record->alarmWords[channel] = entry.alarmWord;
        }
    }
    return scans.Count() > 0 ? Reply::TakenLast : Reply::NothingNew;
}
