#pragma once

#include "engine/project/model/channels/alarm_level.h"

#include <span>
#include <vector>

// The alarms that came and went in data which were filled in later.

class CProject;
struct GapFilledAlarmInfo;

/// One alarm level while a filled gap is evaluated.
struct GFALevelInfo {
    int channelNumber = 0;
    int level = 0;
    AlarmType type = ALARM_TYPE_H;
    float limit = 0; ///< at the current scan
    float delay = 0;
    TimeValue evaluationStart = 0;
    AlarmPhase phase = AlarmPhase::Idle;
    TimeValue conditionStart = 0;
    TimeValue alarmStart = 0;
    TimeValue lastTimeInAlarm = 0; ///< 0 when the alarm never came
    float extremeValue = 0;
    bool isInGap = false;    ///< else it was measured, and reported then
    bool holdsAtEnd = false; ///< the condition lasted to the end of the gap
};

/// Only high and low limits raise alarms in filled data, and without hysteresis.
bool TestGapLevelCondition(const GFALevelInfo& level, ScanChannelInfo value);

/// Leaves the gap for `EvaluateFilledGaps`. Any thread.
void AddFilledGap(CProject& project, GapFilledAlarmInfo gap);

/// The alarms that went in the gap, then the levels whose condition holds at its end. Any thread.
std::vector<GFALevelInfo> FindGapFilledAlarms(CProject& project, const GapFilledAlarmInfo& gap);

/// Logs and lists them and runs their actions; an alarm that is still on only gets its true start. Any thread but the
/// measurement thread, which it holds off.
void ReportGapFilledAlarms(CProject& project, std::span<const GFALevelInfo> alarms, TimeValue gapEnd);

/// One pass of `GapFilledAlarmThread`: all gaps of the first project that has any.
void EvaluateFilledGaps();
