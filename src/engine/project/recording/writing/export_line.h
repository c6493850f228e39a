#pragma once

class CProject;

/// Queues one line with the current values for the project's export file. Any thread; takes `history.lock`. Never
/// throws.
void SaveExportData(CProject& project);
