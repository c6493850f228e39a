#pragma once

// What becomes of files that were copied from an instrument or a server. GUI thread.

#include <QStringList>

/// Where a remote file goes in the local folder. Of its name only the last part counts. Files of one name in two remote
/// folders must not replace each other: beside those in `taken` the later get "_2" and so on.
QString PathForFetchedFile(const QString& remotePath, const QString& localFolder, const QStringList& taken);
/// Asks how, and imports them into one project. Returns its path; empty when none was made, of which the user knows.
QString ImportFetchedFiles(const QStringList& files);
