#pragma once

// The ".rvy" file: the state of schedules, triggers and the automatic stop, with which a restarted measurement goes on.
// On the thread that runs the project's schedules.

class CProject;

/// Does nothing while `run.noOnlineRecovery` is set.
void SaveOnlineRecoveryParameters(CProject& project);
/// A missing or damaged file changes nothing.
void RecoverOnlineRecoveryParameters(CProject& project);
