#pragma once

// The nodes of the project explorer, and the way between them and the saved entries. An item carries its own data,
// and its place in the tree tells the rest. GUI thread only.

#include "engine/settings/explorer/project_tree_settings.h"
#include "toolkit/trees/x_tree_ctrl.h"

#include <memory>
#include <span>

class CProject;

struct PVTreeData {
    PVNodeKind kind = PVNodeKind::Root;
    QUuid id = {}; ///< of a remote view, that of its project on the server
    bool serviceProject = false;
    bool configurable = false; ///< a service project, before it is open here
};

/// Indexes into `ExplorerImages`.
enum class PVImage {
    Group,
    Root,
    BatchRoot,
    ServiceProject,
    OpenProject,
    RunningServiceProject,
    RunningProject,
};

QList<QIcon> ExplorerImages();
void SetNodeImage(QTreeWidgetItem* item, PVImage image);

/// A null item gives a root without an id.
PVTreeData NodeOf(const QTreeWidgetItem* item);
void SetNode(QTreeWidgetItem* item, const PVTreeData& node);
bool IsProjectNode(const QTreeWidgetItem* item);
QUuid RootIdOf(QTreeWidgetItem* item);
QTreeWidgetItem* InsertNode(XTreeCtrl& tree, QTreeWidgetItem* parent, const QString& name, const PVTreeData& node,
                            PVImage image, int position = XTreeCtrl::Last);
/// Children come before their parent.
TreeItems AllNodes(const QTreeWidget& tree);
QTreeWidgetItem* FindItemById(const QTreeWidget& tree, const QUuid& id);

/// The id under which a project is listed, and the open project with such an id.
QUuid NodeIdOf(const CProject& project);
std::shared_ptr<CProject> ProjectOfNode(const PVTreeData& node);

/// Makes the groups of a saved path that are missing below `root`, for which the path's first part stands.
void InsertGroupPath(XTreeCtrl& tree, QTreeWidgetItem* root, const QStringList& path, const QUuid& id);
/// Where the project was put; null when nowhere, when that place is gone, or when it is not below `rootId`, if given.
QTreeWidgetItem* FindSavedParent(const QTreeWidget& tree, std::span<const PVTreeItemInfo> entries,
                                 const QUuid& projectId, const QUuid& rootId = {});
/// The entries of the tree, and those of `saved` that it cannot show now: closed projects, and groups of absent roots.
std::vector<PVTreeItemInfo> CollectEntries(const QTreeWidget& tree, std::span<const PVTreeItemInfo> saved);
