#pragma once

#include "engine/settings/users/admin/rights_report.h"

// The commands "Export rights" and "Print rights". Both ask for the scope first. GUI thread only.

void ExportRights(const RightsSelection& selection);
void PrintRights(const RightsSelection& selection);
