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
    const Qt::KeyboardModifiers held = event->modifiers();
    if (m_drag && event->key() == Qt::Key_Escape)
        m_drag.reset();
    else if (m_drag || !HandleKey(event->key(), held.testFlag(Qt::ControlModifier), held.testFlag(Qt::ShiftModifier)))
        return QWidget::keyPressEvent(event);
    m_changed();
}

bool SheetCanvas::HandleKey(int key, bool control, bool shift)
{
    if (key >= Qt::Key_Left && key <= Qt::Key_Down) {
        MoveSelection((key == Qt::Key_Right) - (key == Qt::Key_Left), (key == Qt::Key_Down) - (key == Qt::Key_Up));
    } else if (key == Qt::Key_Insert && (control || shift)) {
        if (control)
            CopySelection();
        if (shift)
            PasteCopies();
    } else if (key == Qt::Key_Delete) {
        if (shift)
            CopySelection();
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
