#pragma once

// One printer for each kind of job. None opens a dialog; what fails is logged. GUI thread only.

#include "engine/hooks/print_requests.h"
#include "engine/project/model/settings/automation_settings.h"

class CProject;

void PrintGraphicJob(CProject& project, TrendPrintJob job, const QString& printId);
void PrintStatisticJob(CProject& project, StatisticPrintOptions options, TimeRange range, const QString& dataFile,
                       const QString& printId);
/// False when nothing was printed.
bool PrintNumericJob(CProject& project, NumericPrintRequest request, const QString& printId);
void PrintLayoutJob(CProject* project, const QString& jobText, const QString& printId);
void PrintRAJob(CProject& project, const RAPrintJobInfo& job, const QString& printId);
void PrintReportJob(CProject& project, const ReportPrintJobInfo& job, const QString& printId);

void PrintAlarmListJob(CProject& project, const AlarmPrintOptions& options, TimeRange range, const QString& printId);
void PrintEventsJob(CProject& project, TimeRange range, const QString& jobText, const QString& printId);
void PrintMessagesJob(TimeRange range, const QString& jobText);
void PrintTableTextJob(CProject* project, const QString& taggedText, const QString& printer, const QString& printId);
void PrintAuditTrailJob(TimeRange range, const QString& jobText, const QString& printId);
