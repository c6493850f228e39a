#pragma once

// Tables of texts on paper. GUI thread only.

#include "toolkit/printing/paint/grid_sheet.h"
#include "toolkit/printing/paint/page_layout.h"

class XListCtrl;

/// Keeps the windows alive during a printout that nobody waits for. False when the project closes or the program is to
/// end. The project may be null; it must be in use.
WorkPause PauseForWindows(const CProject* project);

/// Prints without a dialog on the sheet's printer, in slices. Project and layout may be null. A failure is logged.
bool PrintGridSheet(CProject* project, const GridPrintSheet& sheet, const QString& printId, const PageLayout* layout);

/// Appends the list's visible columns as a table.
void AddListControlToPrintJob(const XListCtrl& list, GridPrintSheet& sheet, const QString& title);
