#pragma once

// What live windows show of the time before the formulas of a running project were changed.

class CProject;

/// Takes the computed values out of the history, which keeps all others. The caller holds the measurement off the
/// project.
void ForgetComputedHistory(CProject& project);

/// Computes them anew, as far as their scans are in the files. GUI thread; the measurement goes on meanwhile.
void RestoreComputedHistory(CProject& project);
