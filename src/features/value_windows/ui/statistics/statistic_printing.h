#pragma once

#include "toolkit/printing/print_document.h"

struct MultiFramePrintJob;

/// Prints a computed statistic of that automatic file, if any. Without a `printer` the user is asked. GUI thread.
bool PrintStatistics(CProject& project, const MultiFramePrintJob& job, const QString& printId, const QString& dataFile,
                     const PageLayout* layout, const std::optional<QString>& printer);
