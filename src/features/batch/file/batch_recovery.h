#pragma once

// Batch files that wait in the alternative saving folder, and their way home.

#include <QString>

class CProject;
struct BatchRestoreInfo;

/// This computer's list of waiting batch files. Any thread.
QString BatchRecoveryFileName();
/// Notes that the file at `writtenPath` belongs at `targetPath` and into the database. Any thread.
bool AddBatchRecoveryEntry(const QString& databasePath, const QString& writtenPath, const QString& targetPath);
/// Brings the first file of the list home and enters it in its database. Until both are done, file and entry stay.
/// Save thread.
void RecoverBatchFile();

/// For the batch file of a project that was in the alternative saving folder when the batch ended, and is home now:
/// packs what `home` holds of the batch into a copy at the batch's place, and enters that in the database. Save thread
/// or GUI thread.
bool CompleteRelocatedBatchFile(CProject& home, const QString& waitingFile, const BatchRestoreInfo& restore);
