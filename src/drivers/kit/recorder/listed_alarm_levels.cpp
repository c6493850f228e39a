#include "drivers/kit/recorder/listed_alarm_levels.h"

#include "common/time/waits.h"

#include <algorithm>

namespace {

constexpr int LongestLine = 200;
constexpr int MostLines = 20'000;
constexpr int MostDecimals = 9;
constexpr int PauseBeforeClose = 200;

} // namespace

bool ListedAlarmLevels::Begin(const DriverCall& call)
{
    if (call.block.deviceUpdates->empty())
        return true;
    const auto [first, last] = std::ranges::minmax(*call.block.deviceUpdates, {}, &DeviceUpdateInfo::deviceInput);
    FlushDeviceInput(call.index);
    StringToDevice(call.index, MakeListRequest(call, std::max(first.deviceInput, 0), std::max(last.deviceInput, 0)));
    while (m_settings.size() < MostLines) {
        const std::optional<QByteArray> line = StringFromDevice(call.index, LongestLine);
        if (!line || line->startsWith("EN"))
            return line.has_value();
        m_settings += line->trimmed();
    }
    return false;
}

void ListedAlarmLevels::End(const DriverCall&)
{
    SleepMilliseconds(PauseBeforeClose);
}

QByteArray ListedAlarmLevels::FindLine(const QByteArray& start) const
{
    const auto line = std::ranges::find_if(m_settings, [&](const QByteArray& each) { return each.startsWith(start); });
    return line == m_settings.end() ? QByteArray() : *line;
}

QString ListedAlarmLevels::ChannelNameOf(const DriverCall& call, const DeviceUpdateInfo& level)
{
    const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
    return level.deviceInput >= 0 && level.deviceInput < std::ssize(table) ? table[level.deviceInput].name : QString();
}

std::optional<int> ListedAlarmLevels::DecimalsInField(const QByteArray& line, int field)
{
    bool isNumber = false;
    const int decimals = line.split(',').value(field).trimmed().toInt(&isNumber);
    return isNumber ? std::optional(std::clamp(decimals, 0, MostDecimals)) : std::nullopt;
}
