#pragma once

// The tests of the alarm pass. Measurement thread, under `history.lock` and `ChannelAlarmLock`.

#include "common/time/time_value.h"

class CProject;
struct AlarmLevelSettings;
struct Channel;

/// Whether the condition of a standard or a band level holds for the channel's current value. The scan lies so many
/// seconds along the reference curves.
bool TestAlarmCondition(CProject& project, double curveSeconds, Channel& channel, int level);

/// Whether the level's event-triggered delay holds its alarm off.
bool TestEventDelay(const CProject& project, Channel& channel, int level, TimeValue scanTime);

/// The level's limit or delay has changed: has it sent to the device, if the level is set there too.
void NoteDeviceLimitChange(CProject& project, const AlarmLevelSettings& settings);
