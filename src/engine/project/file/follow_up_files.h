#pragma once

// The files that belong to a project file, and their removal. GUI thread, unless said otherwise.

#include <QStringList>

class CProject;

/// Whether files of this name's kind belong to projects. Any thread.
bool IsFollowUpFileExtension(const QString& name);
/// Whether `foundPath` is the project's base name with an extension, or with a part that '~' or '§' begins. Any thread.
bool IsFollowUpFileOf(const QString& projectPath, const QString& foundPath);

/// The other projects in a project's folder whose files look like its own: "Oven~old" and "oven" beside "Oven".
class NamesakeProjects {
public:
    explicit NamesakeProjects(const QString& projectPath);
    /// Whether a file with this name, which fits the project's, belongs to one of them.
    bool Own(const QString& fileName) const;
    /// Whether the project file does not exist, and one of them differs from it only in the case of its letters.
    bool HaveItsNameInOtherCase() const { return m_otherCase; }

private:
    QString m_title;
    QStringList m_others;
    bool m_otherCase = false;
};

/// Without those of other projects. Full paths; with `includeSelf` the project file comes last, if it exists. Any
/// thread.
QStringList ListFollowUpFiles(const QString& path, bool includeSelf = false);

/// Leaves the project file itself, and the one at `kept`. Failures are ignored. Any thread.
void RemoveFollowUpFiles(const QString& path, const QString& kept = {});
/// Deletes the project file and all that belongs to it. Without `noQuestions` the user must own the project, a failure
/// is shown and the path leaves the list of recent files.
bool RemoveProjectFile(const QString& path, bool noQuestions);
/// Any thread.
void RemoveDataFileWithIndex(const QString& dataFile);
/// Clears out the second copy of a project that has no recorded data.
void RemoveAdditionalSaveFiles(const CProject& project);
/// Deletes the event log, on the server too for a remote view. False when the file stays.
bool RemoveProjectData(CProject& project);
