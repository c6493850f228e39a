#pragma once

// What alarms set off: SMS, timed outputs, scripts and thermal images go into a queue that the alarm action thread
// works; e-mail texts are collected until the end of the alarm pass. Any thread, without `ChannelAlarmLock`.

#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/settings/alarm_action.h"

#include <optional>

/// A level as it was when its alarm came, stayed or went.
struct AlarmEvent {
    const Channel* channel = nullptr;
    int level = 0;
    AlarmChange change = AlarmChange::Raised;
    QString alarmName = {};
    int alarmId = -1;
    TimeValue raiseTime = 0;
    TimeValue lastActiveTime = 0;
    float value = 0;
    unsigned valueStatus = 0;
    std::optional<float> limit = {};
    bool gapFilled = false;
};

/// The caller holds `history.lock` and `ChannelAlarmLock`.
AlarmEvent DescribeAlarmEvent(const CProject& project, const Channel& channel, int level, AlarmChange change);

void QueueAlarmActions(CProject& project, const AlarmEvent& event);
/// What the message log tells of an alarm that has ended the project's measurement in the last minute; empty for none.
QString FindAlarmStop(const CProject& project);
/// For an alarm that was found in filled gap data.
void QueueGapAlarmActions(CProject& project, const Channel& channel, int level, const GapAlarmData& gap);

/// Hands one e-mail for each action that has collected text to the action manager.
void SendCollectedEmails(CProject& project);
