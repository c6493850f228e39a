#include "toolkit/trees/tree_helpers.h"

#include "common/strings/string_lists.h"

namespace {

bool HasText(const QTreeWidgetItem* item, const QString& text)
{
    return item->text(0).compare(text, Qt::CaseInsensitive) == 0;
}

int SortedPosition(const QTreeWidgetItem* parent, const QString& text)
{
    const QString key = text.toUpper();
    int position = 0;
    while (position < parent->childCount() && parent->child(position)->text(0).toUpper() <= key)
        ++position;
    return position;
}

} // namespace

QTreeWidgetItem* ParentOrRoot(const QTreeWidgetItem* item)
{
    return item->parent() ? item->parent() : item->treeWidget()->invisibleRootItem();
}

QTreeWidgetItem* FindChildByText(const QTreeWidget& tree, const QString& text, const QTreeWidgetItem* parent)
{
    if (!parent)
        parent = tree.topLevelItem(0);
    for (int index = 0; parent && index < parent->childCount(); ++index) {
        if (HasText(parent->child(index), text))
            return parent->child(index);
    }
    return nullptr;
}

QTreeWidgetItem* FindOrInsertTreePath(XTreeCtrl& tree, const QString& path, int image, int selectedImage,
                                      QTreeWidgetItem* start, TreeItems* insertedItems)
{
    if (insertedItems)
        insertedItems->clear();
    QTreeWidgetItem* item = start ? start : tree.topLevelItem(0);
    if (!item)
        item = tree.invisibleRootItem();
    for (const QString& part : SplitString(path, '\\', false, 1)) {
        QTreeWidgetItem* child = FindChildByText(tree, part, item);
        if (!child) {
            child = tree.InsertItemImage(part, image, selectedImage, item, SortedPosition(item, part));
            if (insertedItems)
                insertedItems->push_back(child);
        }
        item = child;
    }
    return item;
}

QString BuildTreeItemPath(const QTreeWidgetItem* item, QChar separator, int skipTop)
{
    QStringList texts;
    for (; item; item = item->parent())
        texts.prepend(item->text(0));
    return texts.mid(skipTop).join(separator);
}

TreeItems CollectSiblings(const QTreeWidgetItem* item, bool selectedOnly)
{
    TreeItems siblings;
    const QTreeWidgetItem* parent = ParentOrRoot(item);
    for (int index = 0; index < parent->childCount(); ++index) {
        QTreeWidgetItem* sibling = parent->child(index);
        if (sibling != item && (!selectedOnly || sibling->isSelected()))
            siblings.push_back(sibling);
    }
    return siblings;
}

bool IsSiblingItem(const QTreeWidgetItem* item, const QTreeWidgetItem* other)
{
    return item && other && item != other && ParentOrRoot(item) == ParentOrRoot(other);
}

int TreeTextSearch::FindAll(const QString& text)
{
    m_found.clear();
    Collect(m_tree.invisibleRootItem(), text);
    return static_cast<int>(m_found.size());
}

void TreeTextSearch::Collect(const QTreeWidgetItem* parent, const QString& text)
{
    for (int index = 0; index < parent->childCount(); ++index) {
        QTreeWidgetItem* item = parent->child(index);
        Collect(item, text);
        if (HasText(item, text))
            m_found.push_back(item);
    }
}
