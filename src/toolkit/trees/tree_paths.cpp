#include "toolkit/trees/tree_paths.h"

#include "common/strings/string_lists.h"
#include "toolkit/trees/tree_helpers.h"

#include <QTreeWidget>

QString GetTreeItemPath(const QTreeWidgetItem* item, QChar separator, bool withItem)
{
    if (item && !withItem)
        item = item->parent();
    return item ? BuildTreeItemPath(item, separator) : QString();
}

QTreeWidgetItem* FindTreeItemByPath(const QTreeWidget& tree, const QString& path)
{
    QTreeWidgetItem* item = nullptr;
    for (const QString& text : SplitString(path, '\t')) {
        item = FindChildByText(tree, text, item ? item : tree.invisibleRootItem());
        if (!item)
            break;
    }
    return item;
}

QTreeWidgetItem* GetTopLevelItem(QTreeWidgetItem* item)
{
    while (item && item->parent())
        item = item->parent();
    return item;
}

void ExpandItemAndParents(QTreeWidgetItem* item)
{
    for (; item; item = item->parent())
        item->setExpanded(true);
}
