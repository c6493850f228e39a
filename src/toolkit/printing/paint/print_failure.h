#pragma once

#include <QString>

// Why a printout failed, from where it is found to the message that the user gets. GUI thread only.

/// Logs the reason too.
void ReportPrintFailure(const QString& reason);
/// The last reason since this was called before; empty without one.
QString TakePrintFailure();
