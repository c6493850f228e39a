#include "drivers/kit/recorder/listed_alarm_levels.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/time/waits.h"
#include "platform/code_page.h"

#include <algorithm>

namespace {

constexpr int LongestLine = 200;
constexpr int MostLines = 20'000;
constexpr int PauseBeforeClose = 200;

} // namespace

bool ListedAlarmLevels::Begin(const DriverCall& call)
{
    if (call.block.deviceUpdates->empty())
        return true;
    const std::optional<QByteArrayList> list = ReadList(call);
    m_settings = list.value_or(QByteArrayList());
    return list.has_value();
}

std::optional<QByteArrayList> ListedAlarmLevels::ReadList(const DriverCall& call)
{
    const auto [first, last] = std::ranges::minmax(*call.block.deviceUpdates, {}, &DeviceUpdateInfo::deviceInput);
    FlushDeviceInput(call.index);
    StringToDevice(call.index, MakeListRequest(call, std::max(first.deviceInput, 0), std::max(last.deviceInput, 0)));
    QByteArrayList lines;
    while (lines.size() < MostLines) {
        const std::optional<QByteArray> line = StringFromDevice(call.index, LongestLine);
        if (!line)
            return std::nullopt;
        if (line->startsWith("EN"))
            return lines;
        lines += line->trimmed();
    }
    return std::nullopt;
}

std::optional<int> ListedAlarmLevels::ReadLevel(const DriverCall& call, DeviceUpdateInfo& level)
{
    const QString channel = ChannelNameOf(call, level);
    const QByteArray held = FindLine(FormatBytes("SA%02s,%d,", channel, level.level + 1));
    const std::optional<int> decimals = DecimalsOf(call, FindLine(FormatBytes("SR%02s,", channel)).toUpper());
    if (held.isEmpty() || !decimals)
        return std::nullopt;
    // "SA01,1,ON,H,1500,..."
    const QByteArrayList fields = held.split(',');
    const qsizetype on = fields.indexOf("ON");
    level.deviceOn = on >= 0;
    level.deviceTypeText = level.deviceOn ? FromCodePage(fields.value(on + 1)).trimmed() : QString();
    const int limit = level.deviceOn ? fields.value(on + 2).trimmed().toInt() : 0;
    level.deviceLimit = static_cast<float>(limit / PowerOfTenInt(*decimals));
    return decimals;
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
