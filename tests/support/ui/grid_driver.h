#pragma once

// Plays the user in the channel grid. Channels are named by their numbers.

#include "features/project_editor/ui/grid/channel_grid.h"

#include <QApplication>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QHeaderView>
#include <QTest>

#include <gtest/gtest.h>

inline void ClickCell(ChannelGrid& grid, int number, ConfigColumn column, Qt::KeyboardModifiers modifiers = {},
                      Qt::MouseButton button = Qt::LeftButton)
{
    const QModelIndex index = grid.CellIndex(number - 1, column);
    grid.scrollTo(index);
    QTest::mouseClick(grid.viewport(), button, modifiers, grid.visualRect(index).center());
}

/// Replaces the cell's text, and leaves its editor open.
inline void TypeInCell(ChannelGrid& grid, int number, ConfigColumn column, const QString& text)
{
    ClickCell(grid, number, column);
    QWidget* editor = grid.indexWidget(grid.CellIndex(number - 1, column));
    ASSERT_TRUE(editor);
    QTest::keyClicks(editor, text);
}

inline void ChooseInCell(ChannelGrid& grid, int number, ConfigColumn column, int entry)
{
    ClickCell(grid, number, column);
    auto* list = qobject_cast<QComboBox*>(grid.indexWidget(grid.CellIndex(number - 1, column)));
    ASSERT_TRUE(list);
    list->showPopup();
    list->view()->setCurrentIndex(list->model()->index(entry, 0));
    QTest::keyClick(list->view(), Qt::Key_Return);
}

inline void ClickHeading(ChannelGrid& grid, ConfigColumn column, Qt::MouseButton button = Qt::LeftButton)
{
    const QModelIndex index = grid.CellIndex(0, column);
    grid.scrollTo(index);
    const QPoint place(grid.visualRect(index).center().x(), 5);
    QWidget* header = grid.horizontalHeader()->viewport();
    QTest::mouseClick(header, button, {}, place);
    if (button == Qt::RightButton) {
        QContextMenuEvent event(QContextMenuEvent::Mouse, place, header->mapToGlobal(place));
        QApplication::sendEvent(header, &event);
    }
    QApplication::processEvents();
}
