#pragma once

class CProject;
struct MultiFramePrintJob;

enum class PrinterChoice {
    AskUser,
    JobPrinter
};

/// Prints a computed statistic. False when the user cancels, and when it fails, which the user is told. GUI thread.
bool PrintStatistics(CProject& project, const MultiFramePrintJob& job, PrinterChoice choice);
