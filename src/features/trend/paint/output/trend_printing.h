#pragma once

// Printing a trend on plain pages. The caller chooses and sets up the printer, and names the job. GUI thread.

#include "features/trend/paint/state/graph_state.h"

class QPagedPaintDevice;

/// The x range of each page.
std::vector<AxisRange> SplitPrintRange(AxisRange range, const TrendPrintOptions& options, double secondsPerUnit);

/// The job name for a window.
QString TrendPrintJobName(const GraphState& state);
/// Runs the project's print script and prints the visible range by `printOptions`. True when all pages went out. The
/// window redraws afterwards.
bool PrintTrend(GraphState& state, QPagedPaintDevice& printer);
/// Under `deleteAfterPrint`: deletes the file shown and its index. Call it only after a completed print, and stop the
/// picture first.
void DeletePrintedFile(GraphState& state);

/// The job name for a request.
QString TrendPrintJobName(const CProject& project, const GraphicPrintJobInfo& request);
/// Prints a request without a window, and deletes its file if it asks for that. False when nothing was printed.
bool PrintTrendJob(CProject& project, const GraphicPrintJobInfo& request, QPagedPaintDevice& printer);
