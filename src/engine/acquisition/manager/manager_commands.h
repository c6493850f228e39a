#pragma once

#include "engine/hooks/remote_messages.h"

#include <QStringList>
#include <QUuid>

#include <memory>
#include <optional>
#include <vector>

class CProject;

/// A project as the manager's window sees it, of this program or of a server.
struct ManagedProject {
    QUuid guid;
    QString path;
    QString name; ///< with its folder where another project has the same
    bool measuring = false;
    bool polling = false;
    bool startable = false;
    bool mayView = false;
    bool mayPause = false;
    bool mayStop = false;
    bool mayConfigure = false; ///< these two are told only of a server's projects
    bool batchUnit = false;
    QStringList status = {}; ///< see `FormatProjectStatus`
};
using ManagedProjects = std::vector<ManagedProject>;

/// The projects of servers and of the service: `Connected<RemoteManager>()`. Unconnected, there are none. GUI thread.
class RemoteManager {
public:
    virtual ~RemoteManager() = default;

    /// Nothing when the server gave no usable answer.
    virtual std::optional<ManagedProjects> ReadRemoteStatus(int /*server*/) { return std::nullopt; }
    virtual bool StartProject(int /*server*/, const ManagedProject&) { return false; }
    /// False when the request does not reach the server.
    virtual bool PauseProject(int /*server*/, const ManagedProject&, bool /*pause*/) { return false; }
    /// The file requester of the server's own files.
    virtual QStringList SelectRemoteFiles(int /*server*/) { return {}; }
    virtual bool LoadAndStartProject(int /*server*/, const QString& /*path*/) { return false; }
};

/// What the manager's window does, with its questions and audit records. Rights are checked for each project.
/// GUI thread.
class ManagerCommands {
public:
    explicit ManagerCommands(int server = NoConnection) : m_server(server) {}

    int Server() const { return m_server; }
    bool IsLocal() const { return m_server == NoConnection; }

    /// The projects in measurement that the user may see. A server is asked.
    ManagedProjects ReadRunningProjects();
    /// By name. A server's are those of the last reading.
    ManagedProjects StartableProjects() const;
    /// The open view of a server's project; null for none. Another server may have a copy of that project.
    std::shared_ptr<CProject> FindOnlineCopy(const QUuid& guid) const;

    /// True when the window is to make way for the status bar of a started project.
    bool Start(const ManagedProjects& projects);
    void PauseOrContinue(const ManagedProjects& projects);
    void Remove(const ManagedProjects& projects);
    void RemoveAll();
    void LoadProjects();
    void LoadProjectList();

private:
    bool LoadAndStart(const QString& path);
    void StopRemotely(const ManagedProjects& projects);

    int m_server;
    ManagedProjects m_remoteProjects;
};
