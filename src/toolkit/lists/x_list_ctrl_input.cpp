// How XListCtrl reacts to clicks and keys. A hook may change the list in any way, so no cell is held across one.

#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/lists/list_cell_painting.h"
#include "toolkit/lists/list_editors.h"
#include "toolkit/lists/list_model.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QKeyEvent>
#include <QMouseEvent>

#include <algorithm>
#include <utility>

void XListCtrl::mousePressEvent(QMouseEvent* event)
{
    CommitEdit();
    m_pressIgnored = false;
    const QPoint point = event->position().toPoint();
    const int row = rowAt(point.y());
    if (event->button() != Qt::LeftButton || row < 0) {
        QTableView::mousePressEvent(event);
        return;
    }

    const int column = columnAt(point.x());
    const ListCellInfo* cell = GetCellInfo(row, column);
    m_pressIgnored = true;
    ClickCell(row, column, cell && ButtonZoneRect(*cell, GetCellRect(row, column)).contains(point), [&] {
        m_pressIgnored = false;
        QTableView::mousePressEvent(event);
    });
}

void XListCtrl::mouseMoveEvent(QMouseEvent* event)
{
    if (event->buttons() == Qt::NoButton || !(m_pressIgnored || IsEditing()))
        QTableView::mouseMoveEvent(event);
}

void XListCtrl::mouseReleaseEvent(QMouseEvent* event)
{
    if (!m_pressIgnored)
        QTableView::mouseReleaseEvent(event);
}

void XListCtrl::ClickCell(int row, int column, bool inButtonZone, const std::function<void()>& select)
{
    m_clickedRow = row;
    m_clickedColumn = column;
    RedrawCell(row, 0);
    if (!IsRowEnabled(row) || !CanEditCell(row, column))
        return;

    const ListCellInfo* cell = GetCellInfo(row, column);
    if (cell && cell->isDropDown && cell->checkState < 0 && !inButtonZone && cell->dropDownEnabled) {
        OpenDropDown(row, column);
        return;
    }
    select();

    cell = GetCellInfo(row, column);
    if (!cell)
        return;
    if (cell->checkState >= 0)
        ToggleCheck(row, column);
    else if (inButtonZone)
        ClickButton(row, column);
    else if (cell->editable && !cell->isDropDown)
        EditCell(row, column);
}

void XListCtrl::ToggleCheck(int row, int column)
{
    if (!GetCellInfo(row, column)->checkEnabled)
        return;
    const bool checked = !IsCellChecked(row, column);
    SetCellCheck(row, column, checked);
    OnCellCheckChanged(row, column, checked);
}

void XListCtrl::ClickButton(int row, int column)
{
    const ListCellInfo& cell = *GetCellInfo(row, column);
    if (!cell.buttonEnabled)
        return;
    const bool isDropDown = cell.isDropDown;
    QString text = isDropDown ? QString() : cell.text;
    if (OnCellButton(row, column, text) && !isDropDown)
        SetCellText(row, column, text);
}

void XListCtrl::ClickHeader(int column)
{
    CommitEdit();
    if (OnColumnClick(column) && GetColumnHeaderCheck(column) >= 0) {
        const bool checked = GetColumnHeaderCheck(column) == 0;
        for (int row = 0; row < GetItemCount(); ++row) {
            if (GetCellCheck(row, column) != ListCellInfo::NoCheckBox)
                m_model->SetCheckState(row, column, checked);
        }
        SetColumnHeaderCheck(column, checked);
        viewport()->update();
    }
    OnColumnClicked(column);
}

// Keys

void XListCtrl::keyPressEvent(QKeyEvent* event)
{
    const QPointer<XListCtrl> alive = this;
    OnListKeyDown(*event);
    if (!alive)
        return;

    const bool control = event->modifiers().testFlag(Qt::ControlModifier);
    if (control && (event->key() == Qt::Key_C || event->key() == Qt::Key_Insert)) {
        // Sorting or a new entry may have moved the row that the user sees highlighted.
        const int row = highlightSelection && !IsRowSelected(m_clickedRow) ? GetFirstSelectedRow() : m_clickedRow;
        if (GetCellInfo(row, m_clickedColumn))
            SetClipboardText(WithoutAlignMarks(GetCellText(row, m_clickedColumn)));
    } else if (!keyboardNavigation || !Navigate(*event)) {
        event->ignore(); // Enter and Escape belong to the dialog.
    }
}

bool XListCtrl::Navigate(QKeyEvent& event)
{
    switch (event.key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_Left:
    case Qt::Key_Right:
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
    case Qt::Key_Home:
    case Qt::Key_End:
        QTableView::keyPressEvent(&event);
        event.accept();
        // Copying takes the cell that has the frame.
        m_clickedRow = currentIndex().row();
        m_clickedColumn = currentIndex().column();
        return true;
    case Qt::Key_Space:
    case Qt::Key_F2:
        ClickCurrentCell(event.modifiers().testFlag(Qt::ControlModifier));
        return true;
    default:
        return false;
    }
}

void XListCtrl::ClickCurrentCell(bool onButton)
{
    const int row = currentIndex().row();
    const int column = currentIndex().column();
    const ListCellInfo* cell = GetCellInfo(row, column);
    if (!cell)
        return;
    if (onButton && cell->buttonZone == ButtonZone::None) {
        ClickHeader(column);
        return;
    }
    // On a cell that has nothing else to do, the key is the way to pick rows that do not adjoin.
    const bool plain = cell->checkState < 0 && !cell->editable && cell->buttonZone == ButtonZone::None;
    const auto how =
        selectionMode() == SingleSelection ? QItemSelectionModel::ClearAndSelect : QItemSelectionModel::Toggle;
    ClickCell(row, column, onButton || (cell->buttonZone == ButtonZone::WholeCell && !cell->isDropDown), [&] {
        if (plain && selectionMode() != NoSelection)
            selectionModel()->select(currentIndex(), QItemSelectionModel::Rows | how);
    });
}

// The drop-down list

void XListCtrl::OpenDropDown(int row, int column)
{
    CloseDropDown();
    const ListCellInfo& cell = *GetCellInfo(row, column);
    m_openCell = m_model->index(row, column);
    m_dropDownList = new CXComboList(cell.choices->entries, this);
    const int original = m_dropDownList->Select(cell.text);
    if (cell.text.isEmpty())
        SelectCellComboEntry(row, column, original);

    m_dropDownList->onSelectionMoved = [this](int index) {
        SelectCellComboEntry(m_openCell.row(), m_openCell.column(), index);
    };
    m_dropDownList->onClosed = [this, textBefore = cell.text](std::optional<int> chosen) {
        const QModelIndex served = m_openCell;
        CloseDropDown();
        if (chosen) {
            SelectCellComboEntry(served.row(), served.column(), *chosen);
            OnCellChoiceSelected(served.row(), served.column(), *chosen);
        } else {
            SetCellText(served.row(), served.column(), textBefore);
        }
    };
    const QRect rect = RectBesideButton(cell, GetCellRect(row, column));
    m_dropDownList->Open({viewport()->mapToGlobal(rect.topLeft()), rect.size()}, cell.choices->dropDownRows);
}

void XListCtrl::CloseDropDown()
{
    CXComboList* list = std::exchange(m_dropDownList, nullptr);
    if (!list)
        return;
    m_openCell = QModelIndex();
    list->onSelectionMoved = {};
    list->onClosed = {};
    list->hide();
    list->deleteLater();
    viewport()->update();
}

// Editing in place

void XListCtrl::EditCell(int row, int column)
{
    CommitEdit();
    CloseDropDown();
    if (!GetCellInfo(row, column))
        return;
    const ListCellInfo& cell = *GetCellInfo(row, column);
    m_openCell = m_model->index(row, column);
    scrollTo(m_openCell);

    m_editor = new CSubEdit(viewport());
    m_editor->setFont(ScaledFont());
    // The limit is on typing: a longer text that is left alone must not be cut.
    const QString text = WithoutAlignMarks(cell.text);
    if (cell.textLimit > 0)
        m_editor->setMaxLength(std::max(cell.textLimit, static_cast<int>(text.size())));
    m_editor->setText(text);
    m_editor->selectAll();
    m_editor->onEnd = [this](bool keepText, QPoint step) { EndEdit(keepText, step); };
    updateGeometries();
    m_editor->show();
    m_editor->setFocus();
}

void XListCtrl::CommitEdit()
{
    if (IsEditing())
        EndEdit(true, {});
}

void XListCtrl::EndEdit(bool keepText, QPoint step)
{
    const int row = m_openCell.row();
    const int column = m_openCell.column();
    QString text = m_editor->text();
    CloseEditor();
    if (!keepText)
        return;
    bool isNumber = true;
    if (std::ranges::count(numberColumns, column) > 0)
        ParseFloatValue(text, &isNumber);
    if (!isNumber)
        return BeepDefault();

    const QString mark = GetCellText(row, column).contains(RightAlignMark) ? QString(RightAlignMark) : QString();
    SetCellText(row, column, mark + text);
    if (OnCellEditEnd(row, column, text))
        SetCellText(row, column, text.contains(RightAlignMark) ? text : mark + text);

    const int nextRow = row + step.y();
    const int nextColumn = column + step.x();
    const ListCellInfo* next = step.isNull() ? nullptr : GetCellInfo(nextRow, nextColumn);
    if (next && next->editable && IsRowEnabled(nextRow))
        EditCell(nextRow, nextColumn);
}

void XListCtrl::CloseEditor()
{
    CSubEdit* editor = std::exchange(m_editor, nullptr);
    if (!editor)
        return;
    m_openCell = QModelIndex();
    editor->onEnd = {};
    if (editor->hasFocus())
        setFocus();
    editor->hide();
    editor->deleteLater();
    viewport()->update();
}

void XListCtrl::updateGeometries()
{
    QTableView::updateGeometries();
    if (IsEditing() && m_openCell.isValid()) {
        const ListCellInfo& cell = *GetCellInfo(m_openCell.row(), m_openCell.column());
        m_editor->setGeometry(RectBesideButton(cell, visualRect(m_openCell)).adjusted(0, 0, 0, 1));
    }
}
