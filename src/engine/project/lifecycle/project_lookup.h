#pragma once

// Finding open projects. Any thread, unless said otherwise; a result is null when nothing matches.

#include <QString>
#include <QUuid>

#include <memory>

class CProject;
struct Channel;

/// Case never counts.
enum class ProjectMatch {
    Path = 0,
    PartOfName = 1, ///< the whole name, if a project has it
    DisplayPath = 2,
    EitherPath = 3,
};

/// Hidden projects are found last. A name that begins with '?' asks for the project's working copy, if it has one.
std::shared_ptr<CProject> FindLoadedProject(const QString& name, ProjectMatch match = ProjectMatch::Path);

enum class GuidMatch {
    Own,
    OwnOfLocalProject,
    OnServer, ///< the GUID that a remote view's project has on its server
};

/// Among the documents.
std::shared_ptr<CProject> FindProjectDocument(const QUuid& guid, GuidMatch match = GuidMatch::Own);
/// The view of that project of a server.
std::shared_ptr<CProject> FindViewOfServer(const QUuid& serverGuid, int connection);

/// Tells the views of one project that was copied to several servers apart, today and tomorrow.
QUuid IdentityAmongServers(const QUuid& serverGuid, int connection);
/// Such a view has that identity here while one of another server has the common one.
bool HasIdentityAmongServers(const CProject& project);
/// The title of the project file, with a folder where another one of the list has the same.
QString NameAmong(const QStringList& paths, const QString& path);
/// For lists and titles: with its server or folder where another open project has the same name.
QString ShownProjectName(const CProject& project);

/// Without those that a configuration window is editing.
int CountProjectDocuments();

/// The project of the active window. GUI thread.
std::shared_ptr<CProject> GetActiveProject();
/// Its channel of that 1-based number. GUI thread.
Channel* GetActiveProjectChannel(int number, std::shared_ptr<CProject>* project = nullptr);

enum class ProjectOpenState {
    NotOpen,
    Open,
    Measuring,
};

/// Whether a document, here or on the project server, has this path, whatever the extension. Says so unless `quiet`.
ProjectOpenState TestProjectOpen(const QString& path, bool quiet);
/// For reading only: a project that another process records, without a link to this one, counts as not open.
ProjectOpenState TestProjectLoaded(const QString& path, bool quiet);

int CountConnectedRemoteSessions();
/// Switched on and with a host name.
int CountConfiguredRemoteSessions();
bool AnyRemoteSessionEnabled();
