#pragma once

// Tables of texts on paper. GUI thread only.

#include "toolkit/printing/paint/grid_sheet.h"
#include "toolkit/printing/paint/page_layout.h"

class XListCtrl;

/// Prints without a dialog on the sheet's printer. Project and layout may be null. A failure is logged.
bool PrintGridSheet(CProject* project, const GridPrintSheet& sheet, const QString& printId, const PageLayout* layout);

/// Appends the list's visible columns as a table.
void AddListControlToPrintJob(const XListCtrl& list, GridPrintSheet& sheet, const QString& title);
