#pragma once

#include <QString>

class QTreeWidget;
class QTreeWidgetItem;

/// The texts of the item's ancestors from the top down, and with `withItem` its own.
QString GetTreeItemPath(const QTreeWidgetItem* item, QChar separator, bool withItem);
/// The path holds the texts from the top down, separated by tabs, in any case. Null when there is no such item.
QTreeWidgetItem* FindTreeItemByPath(const QTreeWidget& tree, const QString& path);
QTreeWidgetItem* GetTopLevelItem(QTreeWidgetItem* item);
void ExpandItemAndParents(QTreeWidgetItem* item);
