#pragma once

// Printing a trend. The caller chooses and sets up the printer, and names the job. GUI thread.

#include "features/trend/paint/state/graph_state.h"
#include "toolkit/printing/paint/page_layout.h"

/// The x range of each page.
std::vector<AxisRange> SplitPrintRange(AxisRange range, const TrendPrintOptions& options, double secondsPerUnit);

/// The job name for a window.
QString TrendPrintJobName(const GraphState& state);
/// Runs the project's print script and prints `range`, or else the visible range, by `printOptions`. True when all
/// pages went out. The window redraws afterwards.
bool PrintTrend(GraphState& state, QPagedPaintDevice& printer, const PageLayout* layout = nullptr,
                const QString& printId = {}, std::optional<TimeRange> range = {});
/// Under `deleteAfterPrint`: deletes the file shown and its index. Call it only after a completed print, and stop the
/// picture first.
void DeletePrintedFile(GraphState& state);

/// The job name for a request.
QString TrendPrintJobName(const CProject& project, const GraphicPrintJobInfo& request);
/// Prints what is on the disk of a request without a window, and deletes its file if it asks for that. False when
/// nothing was printed.
bool PrintTrendJob(CProject& project, const GraphicPrintJobInfo& request, QPagedPaintDevice& printer,
                   const PageLayout* layout = nullptr, const QString& printId = {});
/// The same trend for an output frame of another printout; null when there are no data.
std::unique_ptr<PageContent> MakeTrendContent(CProject& project, const GraphicPrintJobInfo& request);
