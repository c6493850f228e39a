#pragma once

#include <QByteArray>

#include <cstdint>

class CProject;
class QString;

// What the project files hold, as this run has read or left them: what is there already need not be read or written
// once more. The file's time shows when another program has changed it. Any thread.

/// Of all that the file would hold, but for the time of the save.
QByteArray DigestOf(const CProject& project);
QByteArray DigestOf(QByteArrayView projectFile);
/// For its second copy. Without the starts of its measurements as long as nothing depends on them, or each stop would
/// write the copy again for the latest.
QByteArray DigestOfCopy(const CProject& project);

void NoteStoredProject(const QString& path, std::int64_t fileTime, const QByteArray& digest);
bool IsStoredAt(const QString& path, const QByteArray& digest);
/// Whether the project is as this run has last read or left its file, whatever another program has stored since.
bool IsUnchangedHere(const CProject& project);
/// Also when an earlier run has left it so.
bool IsSecondCopyStored(const CProject& project);
