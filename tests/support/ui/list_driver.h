#pragma once

#include "toolkit/lists/x_list_ctrl.h"

#include <QLineEdit>
#include <QTest>

// Plays the user in the cells of an XListCtrl.

inline void ClickCellAt(XListCtrl& list, int row, int column, bool onButton = false)
{
    list.scrollTo(list.model()->index(row, column));
    const QRect cell = list.GetCellRect(row, column);
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {},
                      onButton ? QPoint(cell.right() - 4, cell.center().y()) : cell.center());
}

inline void TypeIntoCell(XListCtrl& list, int row, int column, const QString& text)
{
    list.EditCell(row, column);
    list.findChildren<QLineEdit*>().constLast()->setText(text);
    list.CommitEdit();
}
