#pragma once

// A running project holds a lock on a hidden file beside its project file, by which other instances of the program
// know to leave its files alone. The system frees it when the process dies. Any thread.

class CProject;
class QString;

/// For the project's place and, while it is in the alternative folder, for its home. False only when another process
/// holds one of them: a folder that takes no lock file keeps nobody from recording.
bool LockForRecording(const CProject& project);
/// After the project has moved. Does nothing unless it holds a lock.
void MoveRecordingLock(const CProject& project);
void UnlockRecording(const CProject& project);

/// Whether another process runs the project with this project file.
bool IsRecordedElsewhere(const QString& projectPath);
/// The same for the place where the project's data lie.
bool IsRecordedElsewhere(const CProject& project);
