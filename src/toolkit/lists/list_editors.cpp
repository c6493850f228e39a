#include "toolkit/lists/list_editors.h"

#include <QKeyEvent>
#include <QListWidget>
#include <QScreen>
#include <QScrollBar>
#include <QVBoxLayout>

#include <algorithm>
#include <utility>

CSubEdit::CSubEdit(QWidget* parent) : QLineEdit(parent) {}

bool CSubEdit::event(QEvent* event)
{
    // Here rather than in keyPressEvent, which never sees Tab.
    if (event->type() == QEvent::KeyPress && HandleKey(*static_cast<QKeyEvent*>(event))) {
        event->accept();
        return true;
    }
    return QLineEdit::event(event);
}

bool CSubEdit::HandleKey(const QKeyEvent& event)
{
    const int direction = event.modifiers().testFlag(Qt::ShiftModifier) || event.key() == Qt::Key_Backtab ? -1 : 1;
    switch (event.key()) {
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
        End(true, {direction, 0});
        return true;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        End(true, {0, direction});
        return true;
    case Qt::Key_Escape:
        End(false);
        return true;
    default:
        return false;
    }
}

void CSubEdit::focusOutEvent(QFocusEvent* event)
{
    QLineEdit::focusOutEvent(event);
    if (event->reason() != Qt::PopupFocusReason) // Its own context menu.
        End(true);
}

void CSubEdit::End(bool keepText, QPoint step)
{
    if (const auto end = std::exchange(onEnd, {}))
        end(keepText, step);
}

CXComboList::CXComboList(const QStringList& choices, QWidget* parent)
    : QFrame(parent, Qt::Popup), m_entries(new QListWidget(this))
{
    setFont(parent->font());
    m_entries->setUniformItemSizes(true);
    m_entries->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSizeConstraint(QLayout::SetNoConstraint);
    layout->addWidget(m_entries);

    for (int index = 0; index < choices.size(); ++index) {
        if (!choices[index].isEmpty())
            (new QListWidgetItem(choices[index], m_entries))->setData(Qt::UserRole, index);
    }
    connect(m_entries, &QListWidget::currentRowChanged, this, [this] {
        if (onSelectionMoved)
            onSelectionMoved(SelectedIndex());
    });
    connect(m_entries, &QListWidget::itemClicked, this, [this] { Finish(SelectedIndex()); });
}

int CXComboList::Select(const QString& text)
{
    m_entries->setCurrentItem(m_entries->findItems(text, Qt::MatchExactly).value(0, m_entries->item(0)));
    return SelectedIndex();
}

void CXComboList::Open(const QRect& cellOnScreen, int visibleRows)
{
    const int rows = std::max(1, std::min(visibleRows, m_entries->count()));
    const int rowHeight = std::max(m_entries->sizeHintForRow(0), fontMetrics().height());
    const int frame = 2 * m_entries->frameWidth();
    const int scrollBar = rows < m_entries->count() ? m_entries->verticalScrollBar()->sizeHint().width() : 0;
    const QRect screen = parentWidget()->screen()->availableGeometry();
    // In a narrow column, names that differ only in their ends would look alike.
    const int width = std::min(m_entries->sizeHintForColumn(0) + scrollBar + frame, screen.width());
    QRect rect(cellOnScreen.bottomLeft(), QSize(std::max(width, cellOnScreen.width()), rows * rowHeight + frame));
    rect.moveRight(std::min(rect.right(), std::max(screen.right(), cellOnScreen.right())));
    if (rect.bottom() > screen.bottom())
        rect.moveBottom(cellOnScreen.top());
    setGeometry(rect);
    show();
    m_entries->setFocus();
    m_entries->scrollToItem(m_entries->currentItem());
}

void CXComboList::hideEvent(QHideEvent* event)
{
    QFrame::hideEvent(event);
    Finish(std::nullopt);
}

void CXComboList::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        Finish(SelectedIndex());
    else
        QFrame::keyPressEvent(event);
}

int CXComboList::SelectedIndex() const
{
    const QListWidgetItem* item = m_entries->currentItem();
    return item ? item->data(Qt::UserRole).toInt() : -1;
}

void CXComboList::Finish(std::optional<int> index)
{
    if (const auto closed = std::exchange(onClosed, {}))
        closed(index);
}
