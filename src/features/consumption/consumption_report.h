#pragma once

#include "common/time/calendar.h"
#include "engine/hooks/report_print_settings.h"
#include "engine/project/model/settings/consumption_settings.h"

#include <optional>

/// The table and the file text of a report over the range, with the program's prices. When `interactive` it shows its
/// progress and asks for the formulas with a '?', whose answers stay in the report; pass a copy, since the windows
/// stay alive. Nothing when there is no data or the user gives up. GUI thread.
std::optional<ReportPrintSettings> BuildReport(CProject& project, RAReportInfo& report, TimeRange range,
                                               bool interactive);

/// Whether a report that has the named groups can compute the formula.
bool IsReportFormula(const CProject& project, const QString& formula);
