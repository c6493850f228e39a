#pragma once

// At start-up, and again whenever the settings behind them change. GUI thread only.

/// Creates the folder of the system logs and has the log files written there.
void SetupSystemLogFolder();

/// Creates and sets the folder of the audit trail, which follows the user file to a network folder.
void InitLogFolders();
