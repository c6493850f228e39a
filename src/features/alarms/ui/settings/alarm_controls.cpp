#include "features/alarms/ui/settings/alarm_controls.h"

#include "common/format.h"

QStringList AlarmTypeChoices(QString (*nameOf)(AlarmType))
{
    QStringList names;
    for (int type = 0; type < AlarmTypeCount; ++type)
        names += nameOf(static_cast<AlarmType>(type));
    return names;
}

QStringList AlarmActionChoices(const std::vector<AlarmActionInfo>& actions, ActionTextMode mode)
{
    QStringList lines;
    for (int index = 0; index < std::ssize(actions); ++index)
        lines += FormatAlarmActionText(actions, index, mode);
    return lines;
}

QString NormalizeAlarmValueText(const QString& typed)
{
    qsizetype start = 0;
    while (start < typed.size() && typed[start].isSpace())
        ++start;
    return typed.mid(start).toUpper();
}

QString InvalidAlarmValueMessage(int level)
{
    return Format("Level %d: Invalid alarm value", level + 1);
}

QString InvalidAlarmDelayMessage(int level)
{
    return Format("Level %d: Invalid alarm delay", level + 1);
}
