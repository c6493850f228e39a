#pragma once

// The lists of the program as tables to be printed. GUI thread only.

#include "engine/project/model/settings/automation_settings.h"
#include "toolkit/printing/paint/grid_sheet.h"

class CProject;
struct ReportPrintSettings;

enum class ListEnd {
    OfRange,
    Newest ///< with all that is newer than the range
};

/// The alarms of the range, or their count for each channel. Of the options, those for rows and columns apply.
GridInfo MakeAlarmTable(const CProject& project, TimeRange range, const AlarmPrintOptions& options,
                        const WorkPause& pause = {}, ListEnd end = ListEnd::OfRange);
GridInfo MakeEventTable(CProject& project, TimeRange range, ListEnd end = ListEnd::OfRange);
GridInfo MakeMessageTable(TimeRange range);
/// With a project only its records. Nothing when they cannot be read, which is logged.
std::optional<GridInfo> MakeAuditTrailTable(TimeRange range, const CProject* project);
GridInfo MakeReportTable(const ReportPrintSettings& report);

struct TaggedTable {
    QString layoutFile;
    GridInfo table;
};

TaggedTable ParseTaggedTable(const QString& text);
