#include "features/plc_editor/ui/plc_canvas.h"

#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "features/plc_editor/paint/plc_painter.h"
#include "features/plc_editor/plc_geometry.h"
#include "features/plc_editor/texts.h"
#include "toolkit/frames/rect_tracker.h"
#include "workbench/project/texts.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>

namespace {

/// A hand that trembles still clicks.
constexpr int ClickSlack = 3;
constexpr int LongestOperand = 10;
constexpr int LongestComment = 300;
constexpr QColor WireColor(128, 128, 255);
constexpr int WireHandle = 7;

Point ToPoint(QPoint point)
{
    return {point.x(), point.y()};
}

} // namespace

bool PLCCanvas::Drag::IsClick() const
{
    return Distance().manhattanLength() <= ClickSlack;
}

Rect PLCCanvas::Drag::Band() const
{
    return NormalizedRect({start.x(), start.y(), now.x(), now.y()});
}

PLCCanvas::PLCCanvas(PLCEditor& editor, std::function<void()> changed, std::function<void(QPoint)> follow)
    : m_editor(editor), m_changed(std::move(changed)), m_follow(std::move(follow))
{
    setFocusPolicy(Qt::StrongFocus);
    setMouseTracking(true);
    setFixedSize(PLCLayout::SheetWidth, PLCLayout::SheetHeight);
    const QFontMetrics metrics(PLCFont());
    m_editor.SetTextMetrics([metrics](const QString& text) { return metrics.horizontalAdvance(text); },
                            metrics.height());
}

void PLCCanvas::paintEvent(QPaintEvent* event)
{
    QPainter painter(this);
    painter.fillRect(event->rect(), Qt::white);
    DrawPLCModule(painter, m_editor, Rect::FromQRect(event->rect()));
    if (m_editor.HasSelectedItems())
        RectTracker(m_editor.SelectionRect(), true).DrawHandles(painter);
    if (m_drag && !m_drag->IsClick())
        DrawDrag(painter);
}

void PLCCanvas::DrawDrag(QPainter& painter) const
{
    if (m_drag->kind == Drag::Kind::Selection)
        return RectTracker::DrawTrackerRect(
            painter, m_editor.DraggedRect(m_drag->Distance().x(), m_drag->Distance().y()), false);
    if (m_drag->kind == Drag::Kind::Band)
        return RectTracker::DrawTrackerRect(painter, m_drag->Band(), false);
    painter.setPen(Qt::black);
    const QPoint start(m_drag->pin.point.x, m_drag->pin.point.y);
    painter.drawLine(start, m_drag->now);
    for (const QPoint end : {start, m_drag->now})
        painter.fillRect(end.x() - WireHandle / 2, end.y() - WireHandle / 2, WireHandle, WireHandle, WireColor);
}

bool PLCCanvas::IsOnSelection(QPoint point) const
{
    if (!m_editor.HasSelectedItems())
        return false;
    const Rect rect = m_editor.SelectionRect();
    return m_editor.IsMultiSelection() ? rect.Contains(ToPoint(point))
                                       : RectTracker(rect, true).HitTest(point).has_value();
}

PLCCanvas::Drag PLCCanvas::BeginDrag(QPoint point)
{
    const bool isOnSelection = IsOnSelection(point);
    if (m_editor.IsMultiSelection() && !isOnSelection)
        m_editor.Select(-1);
    if (!m_editor.IsMultiSelection()) {
        if (const std::optional<PLCPin> pin = m_editor.HitTestPin(ToPoint(point)))
            return {.kind = Drag::Kind::Wire, .start = point, .now = point, .pin = *pin};
    }
    if (isOnSelection)
        return {.kind = Drag::Kind::Selection, .start = point, .now = point};
    m_editor.Select(m_editor.ItemAt(ToPoint(point)));
    const bool isOnItem = m_editor.SelectedItem() >= 0;
    return {.kind = isOnItem ? Drag::Kind::Selection : Drag::Kind::Band,
            .start = point,
            .now = point,
            .isNewlySelected = isOnItem};
}

void PLCCanvas::EndDrag(const Drag& drag)
{
    if (drag.kind == Drag::Kind::Selection) {
        const bool isMoved = m_editor.DragSelection(drag.Distance().x(), drag.Distance().y());
        if (!isMoved && drag.isNewlySelected)
            m_editor.PushHistory();
        else if (drag.IsClick() && m_editor.IsMultiSelection())
            m_editor.Select(-1);
    } else if (drag.kind == Drag::Kind::Band) {
        if (drag.IsClick())
            m_editor.HitTestConnection(ToPoint(drag.now));
        else
            m_editor.Mark(drag.Band());
    } else if (const std::optional<PLCPin> end = m_editor.HitTestPin(ToPoint(drag.now))) {
        if (m_editor.Connect(drag.pin, *end) == PLCEditor::ConnectResult::NeedsFunction)
            ServiceMessage(text::WireNeedsFunction);
    }
}

void PLCCanvas::Place(QPoint point)
{
    const QPointer<PLCCanvas> alive = this;
    if (m_editor.editMode != EDIT_MODE_COMMENT) {
        if (m_editor.PlaceItem(m_editor.templateItem, ToPoint(point)))
            m_editor.editMode = EDIT_MODE_SELECT;
        return m_changed();
    }
    m_editor.editMode = EDIT_MODE_SELECT;
    const QString comment =
        ShowInputWindow({.caption = text::Comment, .maxLength = LongestComment}).value_or(QString());
    if (!alive)
        return;
    if (comment.isEmpty())
        m_editor.PushHistory();
    else
        m_editor.PlaceItem({.kind = PLC_ITEM_COMMENT, .comment = comment}, ToPoint(point));
    m_changed();
}

void PLCCanvas::mousePressEvent(QMouseEvent* event)
{
    m_drag.reset();
    update();
    if (event->button() != Qt::LeftButton)
        return;
    m_editor.ClearConnectionSelection();
    if (m_editor.editMode != EDIT_MODE_SELECT)
        return Place(event->pos());
    m_drag = BeginDrag(event->pos());
}

void PLCCanvas::mouseMoveEvent(QMouseEvent* event)
{
    if (!m_drag)
        return UpdateCursor(event->pos());
    m_drag->now = event->pos();
    m_follow(event->pos());
    update();
}

void PLCCanvas::mouseReleaseEvent(QMouseEvent* event)
{
    if (!m_drag || event->button() != Qt::LeftButton)
        return;
    m_drag->now = event->pos();
    const QPointer<PLCCanvas> alive = this;
    EndDrag(*std::exchange(m_drag, {}));
    if (alive)
        m_changed();
}

void PLCCanvas::mouseDoubleClickEvent(QMouseEvent* event)
{
    const int item = m_editor.SelectedItem();
    if (m_editor.editMode == EDIT_MODE_SELECT && item >= 0 && m_editor.Item(item).rect.Contains(ToPoint(event->pos())))
        EditSelectedItem();
    else
        mousePressEvent(event);
}

void PLCCanvas::EditSelectedItem()
{
    const QPointer<PLCCanvas> alive = this;
    const PLCItem item = m_editor.Item(m_editor.SelectedItem());
    if (item.kind == PLC_ITEM_FUNCTION) {
        QStringList steps;
        for (int step = 0; step <= m_editor.HighestStep(); ++step)
            steps += QString::number(step);
        const int chosen = RunSelectionWindow(steps, {}, 0);
        if (!alive || chosen < 0)
            return;
        m_editor.ChangeStep(chosen);
    } else {
        const bool isComment = item.kind == PLC_ITEM_COMMENT;
        const QString text = ShowInputWindow({.caption = isComment                      ? text::Comment
                                                         : item.kind == PLC_ITEM_SOURCE ? text::GapSourceQuestion
                                                                                        : text::DestinationCaption,
                                              .maxLength = isComment ? LongestComment : LongestOperand,
                                              .preset = isComment ? item.comment : item.operand})
                                 .value_or(QString());
        if (!alive || text.isEmpty())
            return;
        // The controller's operands are in upper case; others would silently become constants.
        m_editor.ChangeText(isComment ? text : text.toUpper());
    }
    m_changed();
}

void PLCCanvas::UpdateCursor(QPoint point)
{
    if (m_editor.editMode != EDIT_MODE_SELECT)
        setCursor(Qt::CrossCursor);
    else if (IsOnSelection(point))
        setCursor(Qt::SizeAllCursor);
    else
        unsetCursor();
}

void PLCCanvas::keyPressEvent(QKeyEvent* event)
{
    const Qt::KeyboardModifiers held = event->modifiers();
    if (m_drag && event->key() == Qt::Key_Escape)
        m_drag.reset();
    else if (m_drag || !HandleKey(event->key(), held.testFlag(Qt::ControlModifier), held.testFlag(Qt::ShiftModifier)))
        return QWidget::keyPressEvent(event);
    m_changed();
}

bool PLCCanvas::HandleKey(int key, bool control, bool shift)
{
    if (key >= Qt::Key_Left && key <= Qt::Key_Down) {
        m_editor.MoveSelectionByKey((key == Qt::Key_Right) - (key == Qt::Key_Left),
                                    (key == Qt::Key_Down) - (key == Qt::Key_Up));
    } else if (key == Qt::Key_Insert && (control || shift)) {
        if (control)
            m_editor.CopyToClipboard();
        if (shift)
            m_editor.PasteFromClipboard();
    } else if (key == Qt::Key_Delete) {
        if (shift)
            m_editor.CopyToClipboard();
        m_editor.DeleteSelection();
    } else if (key == Qt::Key_A && control) {
        m_editor.SelectAll();
    } else if (key == Qt::Key_Z && control) {
        m_editor.Undo();
    } else if (key == Qt::Key_Y && control) {
        m_editor.Redo();
    } else {
        return false;
    }
    return true;
}
