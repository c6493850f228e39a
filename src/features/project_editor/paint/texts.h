#pragma once

#include "common/texts.h"
#include "features/consumption/texts.h"
#include "features/export/texts.h"

namespace text {
inline constexpr Text GridSampleRate{1488, "Sample rate:"};
inline constexpr Text GridBaseConfiguration{2805, "Base configuration"};
inline constexpr Text GridFunctionFile{1683, "User function file"};
inline constexpr Text GridPolynomialFile{1684, "Polynomial file"};
inline constexpr Text GridKeepFiles{1690, "Keep files"};
inline constexpr Text GridExtended{1689, "Extended"};
inline constexpr Text GridStartNumber{1692, "Start number"};
inline constexpr Text GridEndNumber{1693, "End number"};
inline constexpr Text GridRestartNumber{1694, "Restart number"};
inline constexpr Text GridIntervalTrigger{1695, "Interval trigger"};
inline constexpr Text GridFixpointTrigger{1696, "Fixpoint trigger"};
inline constexpr Text GridHours{1698, "hours"};
inline constexpr Text GridMinutes{1699, "minutes"};
inline constexpr Text GridEveryHour{1700, "1h"};
inline constexpr Text GridEverySixHours{1701, "6h"};
inline constexpr Text GridEveryTwelveHours{1702, "12h"};
inline constexpr Text GridMonday{1704, "Monday"};
inline constexpr Text GridTuesday{1705, "Tuesday"};
inline constexpr Text GridWednesday{1706, "Wednesday"};
inline constexpr Text GridThursday{1707, "Thursday"};
inline constexpr Text GridFriday{1708, "Friday"};
inline constexpr Text GridSaturday{1709, "Saturday"};
inline constexpr Text GridSunday{1710, "Sunday"};
inline constexpr Text GridDataReduction{1713, "Data reduction"};
inline constexpr Text GridIntervalSaving{1714, "Time interval saving every"};
inline constexpr Text GridAutoStart{1715, "Auto start time"};
inline constexpr Text GridAutoStop{1716, "Auto stop time"};
inline constexpr Text GridStopAfterDuration{2452, "Automatic data acquisition stop after %d hours and %d minutes"};
inline constexpr Text GridStopAfterScans{2730, "Automatic data acquisition stop after %d scans"};
inline constexpr Text GridChannelSettings{2804, "Channel settings"};
inline constexpr Text GridReductionFlag{2099, "DR"};
inline constexpr Text GridAutoFileFlag{2098, "AF"};
inline constexpr Text GridDelay{2100, "Delay"};
inline constexpr Text GridEventDelay{2554, "Event triggered delay"};
inline constexpr Text GridSuspendAlarm{2767, "Suspend alarm"};
inline constexpr Text GridEventDelayFormat{2555, "Delay: %d s, %s, retrig. %s, chn: %d, invert: %d"};
inline constexpr Text GridAlarmOptions{3133, "Alarm options"};
inline constexpr Text GridStartAtAlarm{3025, "Alarm"};
inline constexpr Text GridStartAtLimit{3026, "Limit"};
inline constexpr Text GridSync{3134, "Sync"};
inline constexpr Text GridRetrigger{3135, "Retrigger"};
inline constexpr Text GridLink{3018, "Link"};
inline constexpr Text GridAlarmActions{3246, "Alarm actions"};
inline constexpr Text GridDeadBandHeading{3136, "Dead band"};
inline constexpr Text GridIntegrator{3634, "Integrator"};
inline constexpr Text GridFormat{3487, "Format"};
inline constexpr Text GridColumn{2507, "Column"};
} // namespace text
