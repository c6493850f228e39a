#pragma once

#include "common/time/calendar.h"

#include <QString>

class CProject;

// The printouts that a project makes by itself. `occasion` is PrintAtStop or PrintAtAutoFile, and `dataFile` the
// automatic file that was completed, or empty. Any thread.
void QueueGraphicPrintout(CProject& project, int occasion, const QString& dataFile);
void QueueStatisticsPrintout(CProject& project, int occasion, const QString& dataFile);
void QueueAlarmPrintout(CProject& project, int occasion, TimeRange fileTimes);

/// What the print script is told about the printout.
enum class PrintoutCode {
    NumericWindow = 1,
    OfflineTrend = 2,
    OnlineTrend = 3,
    StatisticWindow = 4,
    OfflineTrendJob = 7,
    OnlineTrendJob = 8,
    StatisticJob = 9,
    AlarmListJob = 10,
    EventsJob = 11,
    NumericJob = 12,
    ReportJob = 14
};

/// Leaves the range for text tokens and scripts. Any thread.
void SetPrintRange(CProject& project, TimeRange range);
/// Does that, and runs the project's print script. GUI thread.
void AnnouncePrintout(CProject& project, TimeRange range, PrintoutCode code);
