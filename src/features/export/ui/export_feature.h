#pragma once

#include "engine/hooks/automatic_export.h"

#include <memory>

/// Shows the export dialog, then writes the file or prints the listing. True when a file was written. GUI thread.
bool ExportWithDialog(CProject& project, const ExportRequest& request);

/// Connects the exports that the user starts, and the automation sheet, for as long as the result lives.
std::shared_ptr<void> RegisterExport();
