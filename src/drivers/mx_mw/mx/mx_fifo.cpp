#include "drivers/mx_mw/mx/mx_fifo.h"

#include <cmath>

namespace {

constexpr int NoValue = 0x8002;
constexpr int AboveRange = 0x7FFF;
constexpr int BelowRange = 0x8001;

ValueStatus StatusOfCode(int code)
{
    switch (code) {
    case 1:
        return ValueStatus::Valid;
    case AboveRange:
        return ValueStatus::Overflow;
    case BelowRange:
        return ValueStatus::Underflow;
    case NoValue:
        return ValueStatus::NoData;
    default:
        return ValueStatus::Error;
    }
}

} // namespace

DeviceScanValue ConvertMXDataValue(const ZelkMxValue& value)
{
    constexpr int Broken[] = {0x8003, 0x8005, 0x8400, 0x8700};
    constexpr int RawMask = 0xFFFF;
    const int raw = value.raw & RawMask;
    if (raw == AboveRange || raw == BelowRange || raw == NoValue)
        return {StatusOfCode(raw), 0};
    const auto converted = static_cast<float>(value.value);
    if (std::ranges::find(Broken, raw) != std::end(Broken) || !std::isfinite(converted))
        return {ValueStatus::Error, 0};
    return {StatusOfCode(value.status), converted};
}

std::uint16_t GetMXAlarmWord(const ZelkMxValue& value)
{
    constexpr int LastState = 4;
    constexpr int OtherState = 5;
    constexpr int BitsPerLevel = 4;
    unsigned word = 0;
    for (int level = 0; level < ZELK_MX_ALARMS; ++level) {
        const int state = value.alarms[level];
        word |= static_cast<unsigned>(state >= 0 && state <= LastState ? state : OtherState) << (BitsPerLevel * level);
    }
    return static_cast<std::uint16_t>(word);
}

bool MXFifo::Update(MXUnit& unit)
{
    return unit.Call(&ZelkMxFunctions::getFifoRange, index, &first, &last);
}

std::int64_t MXFifo::EndOfSpan(double seconds) const
{
    constexpr double RoundingError = 1e-6;
    constexpr double MostDelaySeconds = 0.5;
    constexpr double LeastDelayScans = 2;
    constexpr double FastInterval = 0.02;
    // Further ahead, the poll is one of several projects.
    constexpr std::int64_t MostAhead = 1;
    const double scans = seconds / interval;
    // In other spans the scans do not fall on the same moments.
    const bool isWhole = scans > 1 - RoundingError && std::abs(scans - std::round(scans)) < RoundingError * scans;
    // So close together that one in reserve spares the next polls a wait for theirs.
    const std::int64_t newest = interval < FastInterval && last > first ? last - 1 : last;
    if (delivered < 0 || !isWhole)
        return newest;
    const std::int64_t end = delivered + std::llround(scans);
    const double delay = std::max(LeastDelayScans, MostDelaySeconds / interval);
    if (end - last > MostAhead)
        return last;
    return static_cast<double>(last - end) <= delay ? end : newest;
}

bool MXFifo::Read(MXUnit& unit, std::int64_t from, std::int64_t to, const std::function<void(const ZelkMxValue&)>& take)
{
    if (!unit.Call(&ZelkMxFunctions::requestScans, index, from, to))
        return false;
    const std::int64_t scans = to - from + 1;
    ZelkMxTime time{};
    for (std::int64_t count = 0; !time.isLast; ++count) {
        if (count >= scans || !unit.Call(&ZelkMxFunctions::takeTime, &time))
            return false;
    }
    unitTime = time.seconds;
    ZelkMxValue value{};
    for (std::int64_t count = 0; !value.isLast; ++count) {
        if (count >= scans * ZELK_MX_CHANNELS || !unit.Call(&ZelkMxFunctions::takeValue, &value) ||
            value.number < from || value.number > to)
            return false;
        take(value);
    }
    return true;
}
