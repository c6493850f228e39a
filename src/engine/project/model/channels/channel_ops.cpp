#include "engine/project/model/channels/channel_ops.h"

#include "common/numbers/number_text.h"
#include "common/numbers/value_format.h"
#include "common/strings/characters.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"

namespace {

bool CanBeShown(const Channel& channel)
{
    return !channel.IsMath() || !channel.prepared.compiledFormula.isEmpty();
}

} // namespace

int ChangeMathString(Channel& channel, const QString& formula)
{
    QString stored = formula;
    const QString upperCase = UpperCaseWithUmlauts(formula);
    bool quoted = false;
    for (qsizetype place = 0; place < stored.size(); ++place) {
        if (stored[place] == u'"')
            quoted = !quoted;
        else if (!quoted)
            stored[place] = upperCase[place];
    }
    channel.settings.formula = stored;
    return static_cast<int>(stored.size());
}

int GetFormatFlags(const Channel& channel)
{
    switch (channel.settings.numberFormat) {
    case NumberFormat::FixedPoint:
        return ValueFormat::NoExponent;
    case NumberFormat::Exponent3:
        return ValueFormat::Exponent3;
    case NumberFormat::Exponent6:
        return ValueFormat::Exponent6;
    case NumberFormat::Exponent9:
        return ValueFormat::Exponent9;
    case NumberFormat::Exponent12:
        return ValueFormat::Exponent12;
    case NumberFormat::Automatic:
        break;
    }
    return ValueFormat::AutomaticExponent;
}

int GetPlainDecimals(const Channel& channel, double value)
{
    return DecimalsWithoutExponent(value, channel.settings.decimals, GetFormatFlags(channel));
}

AlarmColor GetAlarmColor(const Channel& channel, int level)
{
    const bool single = level >= 0 && level < AlarmLevelCount;
    const int first = single ? level : 0;
    const int last = single ? level : AlarmLevelCount - 1;

    const std::scoped_lock lock(ChannelAlarmLock());
    AlarmColor result{.color = channel.settings.color};
    int highestPriority = 0;
    for (int index = first; index <= last; ++index) {
        const AlarmLevelSettings& settings = channel.settings.levels[index];
        const AlarmLevelState& state = channel.run.levels[index];
        if (state.active && (!result.active || settings.priority > highestPriority)) {
            result = {settings.colour, true, state.ackState};
            highestPriority = settings.priority;
        } else if (!result.active && state.ackState == AckState::Unacknowledged) {
            result.ackState = AckState::Unacknowledged;
        }
    }
    return result;
}

Color GetStatusColor(const Channel& channel, std::uint8_t status, Color defaultColor)
{
    const int level = ScanChannelInfo{status}.AlarmLevel();
    return level >= 0 && level < AlarmLevelCount ? channel.settings.levels[level].colour : defaultColor;
}

QString GetChannelDeviceName(const Channel& channel)
{
    return GetDeviceName(channel.settings.deviceType, channel.settings.specifier);
}

QString GetDeviceName(const Channel& channel)
{
    if (channel.IsMath())
        return {};
    const ChannelSettings& settings = channel.settings;
    const int index = FindDevice(settings.deviceType, settings.specifier);
    return index >= 0 ? GetDeviceComment(index, true) : GetDeviceName(settings.deviceType, settings.specifier);
}

QString GetSourceName(const Channel& channel)
{
    const ChannelSettings& settings = channel.settings;
    return channel.IsMath() ? GetDeviceName(settings.deviceType, settings.specifier) : settings.inputName;
}

bool IsInputAvailable(const Channel& channel)
{
    const ChannelSettings& settings = channel.settings;
    if (channel.IsMath() || settings.deviceType == DeviceType::FILEDRV)
        return true;
    const int index = FindDevice(settings.deviceType, settings.specifier);
    return index >= 0 && GetDevice(index).channelNames.contains(settings.inputName);
}

bool WantsGraphicOutput(const Channel& channel)
{
    return CanBeShown(channel) && channel.settings.display.Has(DisplayFlag::Graphic);
}

bool WantsDigitalDisplay(const Channel& channel)
{
    return CanBeShown(channel) && channel.settings.display.Has(DisplayFlag::Digital);
}

QString GetChannelColumnText(const CProject& project, const Channel& channel, int userColumn)
{
    const UserColumnValue& value = channel.settings.userColumns.at(userColumn);
    switch (project.settings.userColumns[userColumn].type) {
    case UserColumnType::CheckBox:
        return LoadResourceText(value.number != 0 ? text::On : text::Off);
    case UserColumnType::SerialNumber:
        return channel.settings.deviceSerial;
    default:
        return value.text;
    }
}

void SetLimitText(Channel& channel, int level, float limit)
{
    channel.settings.levels.at(level).valueText = FloatToString(limit);
    channel.prepared.levels[level].limit = {};
}

void SetDelayText(Channel& channel, int level, float seconds)
{
    channel.settings.levels.at(level).delayText = FloatToString(seconds);
    channel.prepared.levels[level].delay = {};
}

void UpdateLevelActionFlags(Channel& channel, const CProject& project, int level)
{
    AlarmLevelSettings& settings = channel.settings.levels.at(level);
    bool hasMessage = false;
    bool hasOutput = false;
    for (const int index : settings.actions) {
        const AlarmActionType type = project.settings.alarms.Action(index).type;
        hasMessage |= type == ALARM_ACTION_MESSAGE;
        hasOutput |= type == ALARM_ACTION_OUTPUT;
    }
    // Mostly nothing changes, and for all levels of thousands of channels atomic changes take long.
    const auto assign = [&settings](AlarmLevelFlag flag, bool on) {
        if (settings.flags.Has(flag) != on)
            settings.flags.Assign(flag, on);
    };
    assign(ALARM_FLAG_HAS_MESSAGE, hasMessage);
    assign(ALARM_FLAG_HAS_OUTPUT, hasOutput);
}

void SetBufferSelection(Channel& channel, bool selected)
{
    channel.run.inDAF = selected;
    AlarmLevelSettings& upper = channel.settings.levels[UpperBandLevel];
    AlarmLevelSettings& lower = channel.settings.levels[LowerBandLevel];
    upper.enabled = selected;
    upper.type = ALARM_TYPE_H;
    lower.enabled = selected;
    lower.type = ALARM_TYPE_L;
}

DeviceId DeviceOf(const Channel& channel)
{
    return {channel.settings.deviceType, channel.settings.specifier};
}
