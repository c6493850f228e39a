#pragma once

// What becomes of files that were copied from an instrument or a server. GUI thread.

#include <QStringList>

#include <functional>

/// Has `fetch` put a remote file into the local folder. Of its name only the last part counts, and a file there that
/// has the same name stays: the new one gets "_2" and so on, unless it is that file once more or has only grown since.
/// Returns its path, or nothing when `fetch` fails. `fetched` are the other files of this transfer.
QString StoreFetchedFile(const QString& remotePath, const QString& localFolder, const QStringList& fetched,
                         const std::function<bool(const QString& localPath)>& fetch);
/// Asks how, and imports them into one project. Returns its path; empty when none was made, of which the user knows.
QString ImportFetchedFiles(const QStringList& files);
