#pragma once

// The files that belong to a project file, and their removal. GUI thread, unless said otherwise.

#include <QStringList>

class CProject;

/// Whether files of this name's kind belong to projects. Any thread.
bool IsFollowUpFileExtension(const QString& name);
/// Whether `foundPath` is the project's base name with an extension, or with a part that '~' or '§' begins. Any thread.
bool IsFollowUpFileOf(const QString& projectPath, const QString& foundPath);
/// Full paths; with `includeSelf` the project file comes last, if it exists. Any thread.
QStringList ListFollowUpFiles(const QString& path, bool includeSelf = false);

/// Leaves the project file itself. Failures are ignored. Any thread.
void RemoveFollowUpFiles(const QString& path);
/// Deletes the project file and all that belongs to it. Without `noQuestions` the user must own the project, a failure
/// is shown and the path leaves the list of recent files.
bool RemoveProjectFile(const QString& path, bool noQuestions);
/// Any thread.
void RemoveDataFileWithIndex(const QString& dataFile);
/// Clears out the second copy of a project that has no recorded data.
void RemoveAdditionalSaveFiles(const CProject& project);
/// Deletes the event log, on the server too for a remote view.
void RemoveProjectData(CProject& project);
