#pragma once

#include "engine/project/model/channels/alarm_level.h"

#include <QString>

#include <span>

// Changes to the alarm settings of a project that is being configured. GUI thread.

class CProject;
struct Channel;

using AlarmLevels = std::array<AlarmLevelSettings, AlarmLevelCount>;

/// The other levels move up or down, so that no two share a priority.
void SetLevelPriority(AlarmLevels& levels, int level, int priority);

/// Gives the channel the edited levels. Of the run-time flags only a pending list entry survives.
void StoreAlarmLevels(Channel& channel, const CProject& project, const AlarmLevels& levels);

bool IsAlarmActionUsed(const CProject& project, int actionIndex);

/// After actions were deleted from the project's list: `formerIndexes[i]` is the index that action i had before.
/// References to deleted actions become "no action".
void RenumberActionReferences(CProject& project, std::span<const int> formerIndexes);

/// The letters of the groups, such as "AC".
QString FormatAlarmGroups(std::uint32_t groups);

/// Empty, or a list of levels counted from 1.
bool IsValidUserLevelsText(const QString& text);
