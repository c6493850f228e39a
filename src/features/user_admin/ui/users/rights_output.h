#pragma once

#include "engine/settings/users/admin/rights_report.h"

#include <memory>
#include <optional>

class ListPrintLayout;

// The commands "Export rights" and "Print rights". Both ask for the scope first. GUI thread only.

void ExportRights(const RightsSelection& selection);
void PrintRights(const RightsSelection& selection);

/// `Connected<RightsPrintLayouts>()`. Unconnected, the rights are printed on plain pages.
class RightsPrintLayouts {
public:
    virtual ~RightsPrintLayouts() = default;

    /// Nothing when cancelled; null for plain pages.
    virtual std::optional<std::shared_ptr<ListPrintLayout>> GetLayoutSelection() { return nullptr; }
};
