#include "engine/project/model/channels/alarm_names.h"

#include "engine/project/model/project_locks.h"

#include <array>

namespace {

struct AlarmTypeNames {
    const char* list = "";
    const char* combo = "";
    const char* shortName = "";
};

constexpr std::array<AlarmTypeNames, AlarmTypeCount> TypeNames{{
    {"H", "H", "H"},
    {"L", "L", "L"},
    {"DH", "DH", "DH"},
    {"DL", "DL", "DL"},
    {"DHS", "DHS", "DHS"},
    {"DLS", "DLS", "DLS"},
    {"ERR", "ERR", "ERR"},
    {"OFL", "OFL", "OFL"},
    {"UFL", "UFL", "UFL"},
    {"H + OFL", "H+OFL", "HO"},
    {"L + UFL", "L+UFL", "LU"},
    {"ND", "ND", "ND"},
    {"DEVERR", "DEVERR", "DE"},
}};

constexpr std::array EventTexts{"0->1", "1->0", "0->1 or 1->0", "1"};
constexpr std::array EventShortNames{"0->1", "1->0", "0->1+1->0", "1"};
constexpr std::array DeviceAlarmNames{"E ", "HE", "LE", "XHE", "XLE"};

/// The numbers come from files, so any may occur.
template <typename Entry, std::size_t Size, typename Enum>
Entry Lookup(const std::array<Entry, Size>& table, Enum code, Entry fallback = {})
{
    const auto index = static_cast<std::size_t>(code);
    return index < Size ? table[index] : fallback;
}

} // namespace

QString AlarmTypeListText(AlarmType type)
{
    return QString::fromLatin1(Lookup(TypeNames, type).list);
}

QString AlarmTypeComboText(AlarmType type)
{
    return QString::fromLatin1(Lookup(TypeNames, type).combo);
}

QString AlarmTypeShortName(AlarmType type)
{
    return QString::fromLatin1(Lookup(TypeNames, type).shortName);
}

QString AlarmEventText(AlarmEventKind kind)
{
    return QString::fromLatin1(Lookup(EventTexts, kind, ""));
}

QString AlarmEventShortName(AlarmEventKind kind)
{
    return QString::fromLatin1(Lookup(EventShortNames, kind, ""));
}

QString FormatAlarmName(const Channel& channel, int level, int deviceAlarmIndex)
{
    if (level < 0 || level >= AlarmLevelCount)
        return {};
    const std::scoped_lock lock(ChannelAlarmLock());
    if (level == DeviceAlarmLevel) {
        const char* name = Lookup(DeviceAlarmNames, channel.run.deviceAlarm, DeviceAlarmNames.front());
        return QLatin1String(name) + QString::number((deviceAlarmIndex >= 0 ? deviceAlarmIndex : level) + 1);
    }
    const AlarmType type = channel.run.levels[level].latchedType.value_or(channel.settings.levels[level].type);
    return AlarmTypeShortName(type) + QString::number(level + 1);
}
