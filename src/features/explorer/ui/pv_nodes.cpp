#include "features/explorer/ui/pv_nodes.h"

#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "toolkit/style/icons.h"
#include "toolkit/trees/tree_helpers.h"
#include "toolkit/trees/tree_paths.h"

#include <algorithm>

namespace {

void CollectNodes(const QTreeWidgetItem& parent, TreeItems& items)
{
    for (int index = 0; index < parent.childCount(); ++index) {
        CollectNodes(*parent.child(index), items);
        items.push_back(parent.child(index));
    }
}

} // namespace

QList<QIcon> ExplorerImages()
{
    QList<QIcon> images;
    for (const char* name : {"group", "root", "batches", "service", "open", "service-running", "open-running"})
        images += NamedIcon(QStringLiteral("explorer-") + name);
    return images;
}

void SetNodeImage(QTreeWidgetItem* item, PVImage image)
{
    XTreeCtrl::SetItemImage(item, static_cast<int>(image), static_cast<int>(image));
}

PVTreeData NodeOf(const QTreeWidgetItem* item)
{
    return item ? item->data(0, Qt::UserRole).value<PVTreeData>() : PVTreeData();
}

void SetNode(QTreeWidgetItem* item, const PVTreeData& node)
{
    item->setData(0, Qt::UserRole, QVariant::fromValue(node));
    item->setFlags(item->flags().setFlag(Qt::ItemIsEditable, node.kind == PVNodeKind::Group));
}

bool IsProjectNode(const QTreeWidgetItem* item)
{
    return NodeOf(item).kind == PVNodeKind::Project;
}

QUuid RootIdOf(QTreeWidgetItem* item)
{
    return NodeOf(GetTopLevelItem(item)).id;
}

QTreeWidgetItem* InsertNode(XTreeCtrl& tree, QTreeWidgetItem* parent, const QString& name, const PVTreeData& node,
                            PVImage image, int position)
{
    QTreeWidgetItem* item = tree.InsertItemText(name, parent, position);
    SetNode(item, node);
    SetNodeImage(item, image);
    return item;
}

TreeItems AllNodes(const QTreeWidget& tree)
{
    TreeItems items;
    CollectNodes(*tree.invisibleRootItem(), items);
    return items;
}

QTreeWidgetItem* FindItemById(const QTreeWidget& tree, const QUuid& id)
{
    const TreeItems items = AllNodes(tree);
    const auto found = std::ranges::find(items, id, [](const QTreeWidgetItem* item) { return NodeOf(item).id; });
    return found == items.end() ? nullptr : *found;
}

QUuid NodeIdOf(const CProject& project)
{
    return project.IsRemoteView() && !HasIdentityAmongServers(project) ? project.settings.serverGuid
                                                                       : project.settings.guid;
}

std::shared_ptr<CProject> ProjectOfNode(const PVTreeData& node)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (node.kind == PVNodeKind::Project && NodeIdOf(*project) == node.id && !project->edit.isWorkingCopy &&
            !project->document.closing)
            return project;
    }
    return nullptr;
}

void InsertGroupPath(XTreeCtrl& tree, QTreeWidgetItem* root, const QStringList& path, const QUuid& id)
{
    QTreeWidgetItem* parent = root;
    for (qsizetype depth = 1; depth < path.size(); ++depth) {
        QTreeWidgetItem* group = FindChildByText(tree, path[depth], parent);
        const QUuid groupId = depth == path.size() - 1 ? id : QUuid::createUuid();
        parent = group ? group : InsertNode(tree, parent, path[depth], {PVNodeKind::Group, groupId}, PVImage::Group);
    }
}

QTreeWidgetItem* FindSavedParent(const QTreeWidget& tree, std::span<const PVTreeItemInfo> entries,
                                 const QUuid& projectId, const QUuid& rootId)
{
    const auto entry = std::ranges::find(entries, projectId, &PVTreeItemInfo::id);
    if (entry == entries.end() || (!rootId.isNull() && entry->rootId != rootId))
        return nullptr;
    QTreeWidgetItem* parent = FindItemById(tree, entry->parentId);
    if (!parent) {
        const qsizetype cut = entry->path.lastIndexOf(TreePathSeparator);
        parent = FindTreeItemByPath(tree, cut < 0 ? entry->path : entry->path.left(cut));
    }
    return IsProjectNode(parent) ? nullptr : parent;
}

std::vector<PVTreeItemInfo> CollectEntries(const QTreeWidget& tree, std::span<const PVTreeItemInfo> saved)
{
    std::vector<PVTreeItemInfo> entries;
    for (QTreeWidgetItem* item : AllNodes(tree)) {
        const PVTreeData node = NodeOf(item);
        entries.push_back({.id = node.id,
                           .parentId = IsProjectNode(item) ? NodeOf(item->parent()).id : QUuid(),
                           .rootId = item->parent() ? RootIdOf(item) : QUuid(),
                           .path = GetTreeItemPath(item, TreePathSeparator, true),
                           .kind = node.kind});
    }
    const auto isListed = [&](const QUuid& id) { return std::ranges::count(entries, id, &PVTreeItemInfo::id) > 0; };
    for (const PVTreeItemInfo& entry : saved) {
        if ((entry.kind == PVNodeKind::Project && !isListed(entry.id)) ||
            (entry.kind == PVNodeKind::Group && !isListed(entry.rootId)))
            entries.push_back(entry);
    }
    return entries;
}
