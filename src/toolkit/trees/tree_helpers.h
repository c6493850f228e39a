#pragma once

#include "toolkit/trees/x_tree_ctrl.h"

/// The item's parent, or the tree's invisible root for one of the top level.
QTreeWidgetItem* ParentOrRoot(const QTreeWidgetItem* item);

/// The first child with that text, in any case. A null parent means the first top-level item.
QTreeWidgetItem* FindChildByText(const QTreeWidget& tree, const QString& text, const QTreeWidgetItem* parent);

/// Walks down from `start` (null: the first top-level item) along the backslash-separated path, inserting missing parts
/// in alphabetical order, and returns the last item. `insertedItems` is set to the new ones.
QTreeWidgetItem* FindOrInsertTreePath(XTreeCtrl& tree, const QString& path, int image, int selectedImage,
                                      QTreeWidgetItem* start, TreeItems* insertedItems = nullptr);

/// The texts from the top down to the item, without the `skipTop` topmost ancestors.
QString BuildTreeItemPath(const QTreeWidgetItem* item, QChar separator, int skipTop = 0);

/// Without the item itself.
TreeItems CollectSiblings(const QTreeWidgetItem* item, bool selectedOnly);
bool IsSiblingItem(const QTreeWidgetItem* item, const QTreeWidgetItem* other);

/// Finds all items with a text, in any case; children come before their parent.
class TreeTextSearch {
public:
    explicit TreeTextSearch(const QTreeWidget& tree) : m_tree(tree) {}

    int FindAll(const QString& text);
    const TreeItems& Found() const { return m_found; }

private:
    void Collect(const QTreeWidgetItem* parent, const QString& text);

    const QTreeWidget& m_tree;
    TreeItems m_found;
};
