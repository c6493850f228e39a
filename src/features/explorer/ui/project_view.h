#pragma once

#include "engine/project/model/interfaces/project_explorer.h"
#include "engine/settings/explorer/project_tree_settings.h"
#include "engine/settings/program/base_config_info.h"
#include "features/explorer/ui/server_trees.h"

#include <QDockWidget>
#include <QTimer>

#include <memory>
#include <set>

class CProject;
class PVTree;
class QMainWindow;
class QTreeWidgetItem;
struct PVTreeData;

/// The project explorer: the open projects in the groups that the user has made. GUI thread only.
class ProjectView : public QDockWidget, public ProjectExplorer {
public:
    static constexpr int IdTree = 1034;

    explicit ProjectView(QMainWindow& mainFrame);

    bool IsShown() const override { return m_setup.position != ExplorerPosition::Off; }
    void Rebuild() override;
    void SuppressRebuild() override { m_rebuildSuppressed = true; }
    void RefreshTree() override;
    void RemoveProjectNode(const QUuid& projectId) override;
    void StoreLastSettings() override;

private:
    /// What the roots and their groups depend on.
    struct Setup {
        ExplorerPosition position = ExplorerPosition::Off;
        bool isClient = false;
        bool isCompanion = false;
        bool hasServerRoot = false;
        std::vector<int> servers = {};

        bool operator==(const Setup&) const = default;
    };

    static Setup CurrentSetup();
    void OnSecond();
    void Dock(ExplorerPosition position);
    void LoadSettings();
    void StoreSettings();
    void InsertRootsAndGroups();

    /// These two give the ids that they have listed.
    std::set<QUuid> ListServiceProjects();
    std::set<QUuid> ListOpenProjects(const std::set<QUuid>& handled);
    /// The project's item, which is inserted if need be.
    QTreeWidgetItem* PlaceProject(const PVTreeData& node, const QUuid& rootId, int server = NoServer);
    void RemoveProjectsBut(const std::set<QUuid>& listed);

    static constexpr int NoServer = -1;

    QMainWindow& m_mainFrame;
    PVTree* m_tree;
    Setup m_setup;
    ProjectTreeSettings m_settings;
    ServerTrees m_serverTrees;
    QUuid m_pendingActivation;
    QTimer m_secondTimer;
    QTimer m_refreshTimer;
    bool m_refreshPending = false;
    bool m_batchProjectSeen = false;
    bool m_rebuildSuppressed = false;
    bool m_rootsExpanded = false;
};

/// Docks the explorer at the main window and connects it, for as long as the result lives. The service has none.
std::shared_ptr<void> RegisterProjectExplorer();
