#pragma once

// The folder into which the devices' own files are dropped, and the one to which they go afterwards. Any thread.

#include <QStringList>

#include <stop_token>

/// With those of its subfolders, oldest first. Without links and what they lead to, and without the backup folder.
QStringList ListImportFolder();

/// Waits, but not for ever, until none of the files grows any more. False when one still does, or when stopped.
bool WaitUntilFilesRest(const QStringList& files, const std::stop_token& stop);

/// Into the subfolder of the backup folder that matches its own. A file of that name there stays.
void MoveToBackupFolder(const QString& file);
