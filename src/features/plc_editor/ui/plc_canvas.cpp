#include "features/plc_editor/ui/plc_canvas.h"

#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "features/plc_editor/operand_syntax.h"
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

bool IsClick(QPoint distance)
{
    return distance.manhattanLength() <= ClickSlack;
}

} // namespace

PLCCanvas::PLCCanvas(PLCEditor& editor, std::function<void()> changed, std::function<void(QPoint)> follow)
    : SheetCanvas(std::move(changed)), m_editor(editor), m_follow(std::move(follow))
{
    FitToItems();
    const QFontMetrics metrics(PLCFont());
    m_editor.SetTextMetrics([metrics](const QString& text) { return metrics.horizontalAdvance(text); },
                            metrics.height());
}

void PLCCanvas::FitToItems()
{
    const Rect items = GetObstacleRect(m_editor.GetItemsBoundingRect());
    setFixedSize(std::max(PLCLayout::SheetWidth, items.right), std::max(PLCLayout::SheetHeight, items.bottom));
}

void PLCCanvas::paintEvent(QPaintEvent* event)
{
    QPainter painter(this);
    painter.fillRect(event->rect(), Qt::white);
    DrawPLCModule(painter, m_editor, Rect::FromQRect(event->rect()));
    if (m_editor.HasSelectedItems())
        RectTracker(m_editor.SelectionRect(), true).DrawHandles(painter);
    if (const std::optional<Drag>& drag = CurrentDrag(); drag && !IsClick(drag->Distance()))
        DrawDrag(painter, *drag);
}

void PLCCanvas::DrawDrag(QPainter& painter, const Drag& drag) const
{
    if (m_dragged == Dragged::Band)
        return RectTracker::DrawTrackerRect(painter, drag.Band(), false);
    if (m_dragged != Dragged::Wire)
        return RectTracker::DrawTrackerRect(painter, m_editor.DraggedRect(drag.Distance().x(), drag.Distance().y()),
                                            false);
    painter.setPen(Qt::black);
    const QPoint start(m_pin.point.x, m_pin.point.y);
    painter.drawLine(start, drag.now);
    for (const QPoint end : {start, drag.now})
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

PLCCanvas::Dragged PLCCanvas::Grab(QPoint point)
{
    const bool isOnSelection = IsOnSelection(point);
    if (m_editor.IsMultiSelection() && !isOnSelection)
        m_editor.Select(-1);
    if (!m_editor.IsMultiSelection()) {
        if (const std::optional<PLCPin> pin = m_editor.HitTestPin(ToPoint(point))) {
            m_pin = *pin;
            return Dragged::Wire;
        }
    }
    if (isOnSelection)
        return Dragged::Selection;
    m_editor.Select(m_editor.ItemAt(ToPoint(point)));
    return m_editor.SelectedItem() >= 0 ? Dragged::NewSelection : Dragged::Band;
}

void PLCCanvas::OnDrop(const Drag& drag)
{
    const QPoint distance = drag.Distance();
    const bool isClick = IsClick(distance);
    if (m_dragged == Dragged::Selection || m_dragged == Dragged::NewSelection) {
        // Items beside the grid stay there when they are only clicked.
        const bool isMoved = !isClick && m_editor.DragSelection(distance.x(), distance.y());
        if (!isMoved && m_dragged == Dragged::NewSelection)
            m_editor.PushHistory();
        else if (isClick && m_editor.IsMultiSelection())
            m_editor.Select(-1);
    } else if (m_dragged == Dragged::Band) {
        if (isClick)
            m_editor.HitTestConnection(ToPoint(drag.now));
        else
            m_editor.Mark(drag.Band());
    } else if (const std::optional<PLCPin> end = m_editor.HitTestPin(ToPoint(drag.now))) {
        if (m_editor.Connect(m_pin, *end) == PLCEditor::ConnectResult::NeedsFunction)
            ServiceMessage(text::WireNeedsFunction);
    }
}

void PLCCanvas::Place(QPoint point)
{
    const QPointer<PLCCanvas> alive = this;
    if (m_editor.editMode != EDIT_MODE_COMMENT) {
        if (m_editor.PlaceItem(m_editor.templateItem, ToPoint(point)))
            m_editor.editMode = EDIT_MODE_SELECT;
        return Changed();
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
    Changed();
}

void PLCCanvas::OnPress(QPoint point)
{
    m_editor.ClearConnectionSelection();
    if (m_editor.editMode != EDIT_MODE_SELECT)
        return Place(point);
    m_dragged = Grab(point);
    BeginDrag(point);
}

void PLCCanvas::mouseMoveEvent(QMouseEvent* event)
{
    SheetCanvas::mouseMoveEvent(event);
    if (IsDragging())
        m_follow(event->pos());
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
        const QString operand = text.toUpper();
        if (!isComment && !(item.kind == PLC_ITEM_SOURCE ? IsChangedSource(operand) : IsChangedDestination(operand)))
            return ServiceMessage(text::SyntaxError);
        m_editor.ChangeText(isComment ? text : operand);
    }
    Changed();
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
