#pragma once

// Keeps the alarm states of running projects, so that a project that is started again goes on with the same alarms
// instead of raising them anew. Any thread. Whether the backup is switched on is for the caller to ask.

class CProject;

/// Has the save manager write the project's ".abak" file; without a project, the file of all running projects.
void SaveAlarmBackup(const CProject* project = nullptr);

/// Reads and deletes the project's ".abak" file. A damaged file is left alone.
void LoadAlarmBackup(const CProject& project);
/// When the program starts: reads what a run has left that was killed or lost its power.
void LoadAlarmsOfLastRun();
/// Puts what was loaded for the project into its levels and its current alarms. Call it after `ResetAlarmStates` and
/// before the project joins the running ones.
void RestoreProjectAlarms(CProject& project);

/// An alarm state that is worth keeping has changed.
void MarkAlarmBackupDue();
/// Writes the file of all running projects if that is due and switched on, at most every ten seconds.
void SaveAlarmBackupWhenDue();
