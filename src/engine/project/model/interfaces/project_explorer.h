#pragma once

class QUuid;

/// The tree of projects that docks beside the MDI area: `Connected<ProjectExplorer>()`. Unconnected, as in the
/// service, there is none. GUI thread only.
class ProjectExplorer {
public:
    virtual ~ProjectExplorer() = default;

    virtual bool IsShown() const { return false; }
    /// Reads the groups anew, those of servers too, and docks as the program settings say. It does so by itself soon
    /// after those settings or the connections have changed.
    virtual void Rebuild() {}
    /// While many projects are loaded into a server. Only the user ends this, with F5.
    virtual void SuppressRebuild() {}
    /// Projects were opened, renamed, started, stopped or activated.
    virtual void RefreshTree() {}
    virtual void RemoveProjectNode(const QUuid& /*projectId*/) {}
    /// Puts its width into the last settings.
    virtual void StoreLastSettings() {}
};
