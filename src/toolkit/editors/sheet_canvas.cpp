#include "toolkit/editors/sheet_canvas.h"

#include <QMouseEvent>
#include <QPointer>

Rect SheetCanvas::Drag::Band() const
{
    return {std::min(start.x(), now.x()), std::min(start.y(), now.y()), std::max(start.x(), now.x()),
            std::max(start.y(), now.y())};
}

SheetCanvas::SheetCanvas(std::function<void()> changed) : m_changed(std::move(changed))
{
    setFocusPolicy(Qt::StrongFocus);
    setMouseTracking(true);
}

void SheetCanvas::mousePressEvent(QMouseEvent* event)
{
    m_drag.reset();
    update();
    if (event->button() == Qt::LeftButton)
        OnPress(event->pos());
}

void SheetCanvas::mouseMoveEvent(QMouseEvent* event)
{
    if (!m_drag)
        return UpdateCursor(event->pos());
    m_drag->now = event->pos();
    update();
}

void SheetCanvas::mouseReleaseEvent(QMouseEvent* event)
{
    if (!m_drag || event->button() != Qt::LeftButton)
        return;
    m_drag->now = event->pos();
    const QPointer<SheetCanvas> alive = this;
    OnDrop(*std::exchange(m_drag, {}));
    if (alive)
        m_changed();
}

void SheetCanvas::keyPressEvent(QKeyEvent* event)
{
    if (m_drag && event->key() == Qt::Key_Escape)
        m_drag.reset();
    else if (m_drag || !HandleKey(*event))
        return QWidget::keyPressEvent(event);
    m_changed();
}

bool SheetCanvas::HandleKey(const QKeyEvent& event)
{
    const int key = event.key();
    const bool control = event.modifiers().testFlag(Qt::ControlModifier);
    if (key >= Qt::Key_Left && key <= Qt::Key_Down) {
        MoveSelection((key == Qt::Key_Right) - (key == Qt::Key_Left), (key == Qt::Key_Down) - (key == Qt::Key_Up));
    } else if (event.matches(QKeySequence::Copy)) {
        CopySelection();
    } else if (event.matches(QKeySequence::Paste)) {
        PasteCopies();
    } else if (event.matches(QKeySequence::Cut)) {
        CopySelection();
        DeleteSelection();
    } else if (key == Qt::Key_Delete) {
        DeleteSelection();
    } else if (key == Qt::Key_A && control) {
        SelectAll();
    } else if (key == Qt::Key_Z && control) {
        Undo();
    } else if (key == Qt::Key_Y && control) {
        Redo();
    } else {
        return false;
    }
    return true;
}
