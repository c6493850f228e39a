#pragma once

class CProject;

// What the user deletes. These tell him when a file stays, and the audit trail only when one is gone.

void DeleteEventLog(CProject& project);
/// Also closes the project's history windows.
void DeleteAlarmHistory(CProject& project);
