#pragma once

#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/x_tree_select.h"

#include <QTest>
#include <QTreeWidget>

/// Plays the user in the catalogue of the device manager's Add command.
inline DialogDriver::Step PickModel(const QString& model)
{
    return [model](QWidget& dialog) {
        auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
        QTreeWidgetItem* item = tree.findItems(model, Qt::MatchExactly | Qt::MatchRecursive).constLast();
        tree.scrollToItem(item);
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(item).center());
        Click(dialog, IdOk);
    };
}
