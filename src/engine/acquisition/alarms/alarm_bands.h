#pragma once

#include "engine/project/model/channels/alarm_level.h"

class CProject;
struct Channel;

/// Whether the channel's value has reached the upper (type H) or the lower (type L) band of the active dynamic alarm
/// file. Also stores both bands for the trends. Measurement thread, under `history.lock`.
bool TestAlarmBand(CProject& project, double curveSeconds, const Channel& channel, AlarmType type);
