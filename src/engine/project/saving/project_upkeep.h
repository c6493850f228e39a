#pragma once

// What the save thread does for a project beside writing. Under the save manager's lock.
//
// A thread that holds `DataFileLock` may be waiting for the save thread, so nothing here waits for that lock: work
// that needs it is left for a later pass.

#include "engine/project/saving/save_queue.h"

/// Points a request at the place where its project is now, after it has moved or been renamed.
void FollowProject(QueuedSave& request, const CProject& project);

/// Moves the project to the alternative saving directory. False when it is there already, or there is none.
bool MoveProjectToAlternative(CProject& project);
/// Adds what was recorded in the alternative saving directory to the project's home, and moves it back there.
bool ReturnProjectHome(CProject& project);

/// From its first scan on, an automatic file is one that the windows can show.
void ListWrittenFile(CProject& project, const QString& path, TimeValue lastScanTime);
/// Brings the project's knowledge of its data files up to date. False when that has to wait.
bool NoteDataWritten(CProject& project, TimeValue lastScanTime);
/// Asks for the next automatic file when the project's has reached its size.
void CheckFileSizeTrigger(CProject& project);
/// Every five minutes, warns when the target's disk has less room than the settings ask for.
void WatchFreeSpace(CProject& project, const QueuedSave& request);
