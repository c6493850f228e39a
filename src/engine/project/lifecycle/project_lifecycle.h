#pragma once

// Creating, opening and closing projects. GUI thread, but for hidden projects and where said otherwise.

#include "engine/project/file/project_file.h"
#include "engine/project/model/project_kinds.h"

#include <memory>

class CProject;
struct ProjectOpenInfo;

/// A new project. Unless hidden it becomes a document, and a visible one gets its base window.
std::shared_ptr<CProject> CreateProject(OpenKind kind);

enum class RemoteLoad {
    No,
    View,          ///< the file is a server's project, to be watched from here
    UncheckedView, ///< the same, without the access check
};

struct DocumentOpenOptions {
    RemoteLoad remoteLoad = RemoteLoad::No;
    QString serverPath = {}; ///< when the file is the local copy of a server's project
    bool resumes = false;    ///< a measurement that must go on, whoever is logged in
};

/// Reads the file into a fresh document and tells the audit trail and the main window. What it showed is in
/// `GetMessageLog` afterwards.
bool OnOpenDocument(CProject& project, const QString& path, const DocumentOpenOptions& options = {});
/// Waits while the file's drive sleeps or is silent, and keeps the windows painted. False when the user gives up, or
/// the drive is given up, which is said.
bool ReachDriveOf(const QString& path);
/// Opens the file as a new visible document with its base window; null when that fails.
std::shared_ptr<CProject> OpenProjectDocument(const QString& path, const DocumentOpenOptions& options = {});

/// Gives the project to the request's batch unit, whose former project closes, and answers the client that asked.
void AssignBatchUnit(CProject& project, const ProjectOpenInfo& request);

/// Whether one of the project's windows may close. The last one may not while the project is in use, and the close is
/// then left to the main tick, nor while it is measuring.
bool CanCloseFrame(CProject& project);
/// After one of the project's windows has opened or closed.
void OnChangedViewList(CProject& project);

/// Closing the project now would drop what its user has entered.
bool HasUnsavedEdits(const CProject& project);
/// Closes a document with its windows. False when it is still in use: `document.closePending` is set then. The
/// reference may be dead afterwards, unless the caller holds a share in the project.
bool CloseProject(CProject& project);
/// For the main tick: closes the documents that waited for their users.
void ClosePendingProjects();
/// Waits for the project's pending writes, closes it and resets the pointer. Any thread: a document is left to the
/// command queue unless this is the GUI thread.
void RemoveProjectDocument(std::shared_ptr<CProject>& project);

/// Gives the hint to the windows of that kind of every document.
void BroadcastViewUpdate(WindowKind kind, ProjectViewHint hint);
/// After a project was opened or closed: those of the same name are named apart while both are open.
void RefreshAllTitles();
