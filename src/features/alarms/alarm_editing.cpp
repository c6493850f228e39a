#include "features/alarms/alarm_editing.h"

#include "common/strings/number_lists.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"

#include <algorithm>

void SetLevelPriority(AlarmLevels& levels, int level, int priority)
{
    const int former = levels.at(level).priority;
    for (AlarmLevelSettings& other : levels) {
        if (other.priority >= priority && other.priority < former)
            ++other.priority;
        else if (other.priority > former && other.priority <= priority)
            --other.priority;
    }
    levels.at(level).priority = priority;
}

void StoreAlarmLevels(Channel& channel, const CProject& project, const AlarmLevels& levels)
{
    for (int level = 0; level < AlarmLevelCount; ++level) {
        AlarmLevelSettings& target = channel.settings.levels[level];
        const bool entryPending = target.flags.Has(ALARM_FLAG_ENTRY_PENDING);
        target = levels[level];
        target.flags.Assign(ALARM_FLAG_ENTRY_PENDING, entryPending);
        target.flags.Clear(ALARM_FLAG_ACK_DELAY_RUNNING);
        target.flags.Clear(ALARM_FLAG_RETRIGGER_PENDING);
        UpdateLevelActionFlags(channel, project, level);
    }
}

bool IsAlarmActionUsed(const CProject& project, int actionIndex)
{
    for (const Channel& channel : project.channels) {
        for (const AlarmLevelSettings& level : channel.settings.levels) {
            if (std::ranges::count(level.actions, actionIndex) > 0)
                return true;
        }
    }
    return false;
}

void RenumberActionReferences(CProject& project, std::span<const int> formerIndexes)
{
    for (Channel& channel : project.channels) {
        for (int level = 0; level < AlarmLevelCount; ++level) {
            for (int& action : channel.settings.levels[level].actions) {
                const auto kept = std::ranges::find(formerIndexes, action);
                action = kept == formerIndexes.end() ? 0 : static_cast<int>(kept - formerIndexes.begin());
            }
            UpdateLevelActionFlags(channel, project, level);
        }
    }
}

QString FormatAlarmGroups(std::uint32_t groups)
{
    QString letters;
    for (int group = 0; group < AlarmGroupCount; ++group) {
        if (groups & 1u << group)
            letters += QChar('A' + group);
    }
    return letters;
}

bool IsValidUserLevelsText(const QString& text)
{
    const std::vector<int> levels = ParseIntList(text, 0, INT_MAX, INT_MIN);
    return text.isEmpty() || (!levels.empty() && std::ranges::count(levels, 0) == 0);
}
