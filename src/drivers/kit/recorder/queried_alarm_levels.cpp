#include "drivers/kit/recorder/queried_alarm_levels.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "platform/code_page.h"

namespace {

constexpr int ErrorCodeLength = 7;
/// Only this level of a channel has a delay.
constexpr int LevelWithDelay = 0;

} // namespace

QString QueriedAlarmLevels::ChannelOf(const DriverCall& call, const DeviceUpdateInfo& level) const
{
    const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
    return level.deviceInput >= 0 && level.deviceInput < std::ssize(table) ? table[level.deviceInput].name : QString();
}

std::optional<int> QueriedAlarmLevels::ReadLevel(const DriverCall& call, DeviceUpdateInfo& level)
{
    const QString channel = ChannelOf(call, level);
    if (channel.isEmpty())
        return std::nullopt;
    const std::optional<int> decimals = ReadDecimals(call, channel, level);
    const std::optional<QByteArray> held =
        decimals ? Ask(call.index, FormatBytes("SA %s,%d?", channel, level.level + 1), level) : std::nullopt;
    if (!held)
        return std::nullopt;

    // "SA01,1,ON,H,1500,..."
    const qsizetype on = held->toUpper().indexOf("ON");
    heldFields = on < 0 ? QByteArrayList() : held->sliced(on).split(',');
    level.deviceOn = on >= 0;
    level.deviceTypeText = FromCodePage(heldFields.value(1)).trimmed();
    level.deviceLimit = static_cast<float>(LeadingInt(heldFields.value(2)) / PowerOfTenInt(*decimals));
    level.deviceDelay = level.delay;
    // The recorder keeps a delay for each channel. It counts only where it is replaced or given up.
    const bool isDelayed = level.deviceTypeText.compare("T", Qt::CaseInsensitive) == 0;
    const bool delayCounts = level.delay != 0 || (isDelayed && !level.valueOnly);
    if (level.level == LevelWithDelay && level.deviceOn && delayCounts) {
        const auto delay = Ask(call.index, FormatBytes("BD %s?", channel), level);
        if (!delay)
            return std::nullopt;
        level.deviceDelay = static_cast<float>(LeadingDouble(delay->split(',').value(1)));
    }
    level.deviceHysteresis = level.hysteresis;
    return decimals;
}

std::optional<QByteArray> QueriedAlarmLevels::Ask(int index, const QByteArray& query, DeviceUpdateInfo& level)
{
    const RecorderReply reply = AskRecorder(index, query);
    if (!reply.IsList())
        NoteFailure(level, reply);
    return reply.IsList() ? std::optional(reply.FirstLine()) : std::nullopt;
}

std::optional<int> QueriedAlarmLevels::ReadDecimals(const DriverCall& call, const QString& channel,
                                                    DeviceUpdateInfo& level)
{
    constexpr int FieldOfComputedChannels = 5;
    const bool isComputed = IsComputed(call, channel);
    const std::optional<QByteArray> range =
        Ask(call.index, FormatBytes(isComputed ? "SO %s?" : "SR %s?", channel), level);
    if (!range)
        return std::nullopt;
    return isComputed ? DecimalsInField(*range, FieldOfComputedChannels) : DecimalsOf(call, range->toUpper());
}

QString QueriedAlarmLevels::TypeText(const DeviceUpdateInfo& level)
{
    if (level.delay != 0)
        return level.alarmType % 2 == 0 ? "T" : "t";
    return AlarmLevelProtocol::TypeText(level);
}

bool QueriedAlarmLevels::IsHeldAlready(const DeviceUpdateInfo& level, int decimals)
{
    return AlarmLevelProtocol::IsHeldAlready(level, decimals) && (!level.on || level.delay == level.deviceDelay);
}

QString QueriedAlarmLevels::RefusalText(const RecorderReply& reply)
{
    return FromCodePage(reply.FirstLine().mid(ErrorCodeLength));
}

QByteArray QueriedAlarmLevels::MakeSetting(const QString& channel, const DeviceUpdateInfo& level, int rawLimit,
                                           const QByteArray& rest)
{
    return level.on ? FormatBytes("SA %s,%d,ON,%s,%d,%s", channel, level.level + 1, level.typeText, rawLimit, rest)
                    : FormatBytes("SA %02s,%02d,OFF", channel, level.level + 1);
}

bool QueriedAlarmLevels::HasDelay(const DeviceUpdateInfo& level)
{
    return level.on && level.delay != 0 && level.level == LevelWithDelay;
}
