#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text InvalidSettings{1570, "Invalid settings!"};
inline constexpr Text AddButton{1853, "Add"};
inline constexpr Text ConfigurationButton{1999, "Configuration"};
inline constexpr Text CopyOf{2518, "Copy of "};
inline constexpr Text GridAlarmGroup{3178, "Group"};
inline constexpr Text ResourceMonitor{3278, "Resource monitor"};
inline constexpr Text CalendarWeek{3281, "CW"};
inline constexpr Text ShortMonday{3283, "Mon"};
inline constexpr Text ShortTuesday{3284, "Tue"};
inline constexpr Text ShortWednesday{3285, "Wed"};
inline constexpr Text ShortThursday{3286, "Thu"};
inline constexpr Text ShortFriday{3287, "Fri"};
inline constexpr Text ShortSaturday{3288, "Sat"};
inline constexpr Text ShortSunday{3289, "Sun"};
inline constexpr Text ConsumptionTotal{3291, "Total"};
inline constexpr Text ReportArea{3303, "Area"};
inline constexpr Text ConsumptionSum{3304, "Sum"};
inline constexpr Text ConsumptionReportTitle{3305, "Consumption report"};
inline constexpr Text CostTypeCurrent{3306, "Current"};
inline constexpr Text CostTypeWater{3307, "Water"};
inline constexpr Text CostTypeGas{3308, "Gas"};
inline constexpr Text CostValidDate{3310, "Valid date"};
inline constexpr Text CostDefinition{3311, "Cost definition"};
inline constexpr Text CostType{3312, "Cost type"};
inline constexpr Text Costs{3313, "Costs"};
inline constexpr Text TextInReport{3315, "Text in report"};
inline constexpr Text CloseButton{3316, "Close"};
inline constexpr Text RunButton{3317, "Run"};
inline constexpr Text TooManyClasses{
    3320, "The combination of time range and data points is not supported! This will create too many classes."};
inline constexpr Text Distribution{3377, "Distribution"};
inline constexpr Text ResourceReporterTopic{3465, "Resource_reporter"};
inline constexpr Text ResourceAnalyzerTopic{3466, "Resource_analyzer"};
inline constexpr Text ResourceAnalyzerTitle{33520, "Resource analyzer"};
} // namespace text
