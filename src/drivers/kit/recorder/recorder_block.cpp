#include "drivers/kit/recorder/recorder_block.h"

#include "common/time/calendar.h"
#include "engine/devices/connection/device_io.h"

namespace {

constexpr QByteArrayView BlockMark = "EB";
constexpr int LengthOffset = 4;
constexpr std::uint32_t LengthMask = 0x7FFFFFFF;
constexpr int FirstYearOfLastCentury = 70;
constexpr int HoursPerDay = 24;
constexpr int MillisecondsPerSecond = 1000;
constexpr int NibbleBits = 4;
constexpr int NibbleMask = 0xF;

constexpr std::uint16_t Overflow16 = 0x7FFF;
constexpr std::uint16_t Underflow16 = 0x8001;
constexpr std::uint16_t LastError16 = 0x8005;
/// A 32-bit marker is the 16-bit one twice.
constexpr std::uint32_t Twice = 0x10001;

ValueStatus StatusOfRaw(std::uint32_t raw, std::uint32_t factor)
{
    if (raw < Overflow16 * factor || raw > LastError16 * factor)
        return ValueStatus::Valid;
    if (raw == Overflow16 * factor)
        return ValueStatus::Overflow;
    return raw == Underflow16 * factor ? ValueStatus::Underflow : ValueStatus::Error;
}

bool IsRealDate(const TimeFields& fields)
{
    return fields.month >= 1 && fields.month <= MonthsPerYear && fields.day >= 1 &&
           fields.day <= GetDaysInMonth(MakeTimeValue({.month = fields.month, .year = fields.year})) &&
           fields.hour < HoursPerDay && fields.minute < SecondsPerMinute && fields.second <= SecondsPerMinute &&
           fields.fraction < 1;
}

} // namespace

RecorderBlockState JudgeRecorderBlock(QByteArrayView received, qsizetype longest)
{
    using enum RecorderBlockState;
    if (received.startsWith("E1") || received.startsWith("E2"))
        return received.contains('\n') ? Refused : Incomplete;
    if (!received.startsWith(BlockMark))
        return BlockMark.startsWith(received) ? Incomplete : Garbled;
    if (received.size() < RecorderBlockHeadSize)
        return Incomplete;
    const qsizetype size = RecorderBlockSize(received);
    if (size > longest)
        return Garbled;
    return received.size() >= size ? Complete : Incomplete;
}

qsizetype RecorderBlockSize(QByteArrayView head)
{
    RecorderBlockReader reader(head);
    reader.Skip(LengthOffset);
    return RecorderBlockHeadSize + qsizetype{reader.Get<std::uint32_t>() & LengthMask};
}

std::optional<QByteArray> ReadRecorderBlock(int index, qsizetype longest, bool* refused)
{
    // In two reads, since a refusal can be shorter than a head.
    const std::optional<QByteArray> mark = ReadDeviceExactly(index, BlockMark.size());
    const auto head = mark == BlockMark ? ReadDeviceExactly(index, RecorderBlockHeadSize - mark->size()) : std::nullopt;
    if (const qsizetype size = head ? RecorderBlockSize(*mark + *head) : 0; head && size <= longest) {
        if (const std::optional<QByteArray> rest = ReadDeviceExactly(index, size - RecorderBlockHeadSize))
            return *mark + *head + *rest;
    }
    if (refused)
        *refused = mark == "E1" || mark == "E2";
    if (mark)
        DrainDeviceInput(index);
    return std::nullopt;
}

QByteArrayView RecorderBlockReader::Take(qsizetype count)
{
    m_overrun = m_overrun || count < 0 || count > m_rest.size();
    if (m_overrun)
        return m_rest = {};
    return std::exchange(m_rest, m_rest.sliced(count)).first(count);
}

std::optional<TimeValue> RecorderBlockReader::GetTime(bool withMilliseconds)
{
    TimeFields fields;
    for (int* field : {&fields.year, &fields.month, &fields.day, &fields.hour, &fields.minute, &fields.second})
        *field = Get<std::uint8_t>();
    fields.year += fields.year < FirstYearOfLastCentury ? 2000 : 1900;
    const int milliseconds = Get<std::uint16_t>(std::endian::big);
    fields.fraction = withMilliseconds ? static_cast<double>(milliseconds) / MillisecondsPerSecond : 0;
    return *this && IsRealDate(fields) ? std::optional(MakeTimeValue(fields)) : std::nullopt;
}

std::uint16_t MapRecorderAlarmCode(int code)
{
    constexpr std::array<std::uint16_t, NibbleMask + 1> Codes{0, 1, 2, 3, 4, 3, 4, 5, 5, 5, 5, 5, 5, 5, 5, 5};
    return Codes[code & NibbleMask];
}

std::uint16_t MakeAlarmWord(int first, int second, int third, int fourth)
{
    int word = 0;
    for (const int code : {fourth, third, second, first})
        word = word << NibbleBits | MapRecorderAlarmCode(code);
    return static_cast<std::uint16_t>(word);
}

std::uint16_t MapAlarmNibbles(std::uint16_t nibbles)
{
    return MakeAlarmWord(nibbles, nibbles >> NibbleBits, nibbles >> 2 * NibbleBits, nibbles >> 3 * NibbleBits);
}

ValueStatus RecorderValueStatus16(std::uint16_t raw)
{
    return StatusOfRaw(raw, 1);
}

ValueStatus RecorderValueStatus32(std::uint32_t raw)
{
    return StatusOfRaw(raw, Twice);
}

int CountScansInSpan(double span, double scanInterval, int most)
{
    constexpr double RoundingError = 1e-6;
    if (!(span > 0 && scanInterval > 0))
        return 1;
    return static_cast<int>(std::clamp<double>(span / scanInterval + RoundingError, 1, std::max(most, 1)));
}
