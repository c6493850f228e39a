#pragma once

#include "common/time/calendar.h"
#include "engine/project/model/settings/consumption_settings.h"

// The calendar of an analysis: the range that one chart shows, and its bars. Any thread.

inline constexpr int MostBars = 2000;

struct RAPeriod {
    TimeRange range = {}; ///< up to its last whole second
    QString title = {};
};

struct RABar {
    QString key;
    TimeValue start = 0;
};

/// Months count four weeks.
double BarSeconds(const ResourceAnalysisInfo& analysis);

/// The bars of the range that holds the time; 0 when range, unit and interval do not go together.
int CountPeriods(const ResourceAnalysisInfo& analysis, TimeValue time);

/// The range that holds the time.
RAPeriod ComputeRAPeriod(const ResourceAnalysisInfo& analysis, TimeValue time);

/// So many ranges later, or earlier.
TimeValue StepRange(RARange range, TimeValue start, int steps);

/// Names the bar that holds the time: its index in the range, the year and, as far as needed, month or week, day, hour.
QString MakePeriodKey(const ResourceAnalysisInfo& analysis, TimeValue time);

/// Where the bar of that key begins.
TimeValue StartOfKey(const ResourceAnalysisInfo& analysis, const QString& key);

/// In their order. The first begins with the range.
std::vector<RABar> ListBars(const ResourceAnalysisInfo& analysis, TimeRange range);

/// How long after one automatic computation the next is due.
double SecondsToNextRun(const ResourceAnalysisInfo& analysis);
/// GUI thread.
void ScheduleNextRun(const ResourceAnalysisInfo& analysis);
