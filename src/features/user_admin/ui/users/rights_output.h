#pragma once

#include "engine/settings/users/admin/rights_report.h"
#include "toolkit/printing/paint/page_layout.h"

// The commands "Export rights" and "Print rights". Both ask for the scope first. GUI thread only.

void ExportRights(const RightsSelection& selection);
/// `layout` is offered as the current one, and takes the user's choice.
void PrintRights(const RightsSelection& selection, PageLayoutPtr& layout);
