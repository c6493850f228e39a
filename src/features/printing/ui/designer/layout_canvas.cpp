#include "features/printing/ui/designer/layout_canvas.h"

#include "common/prompts.h"
#include "engine/texts.h"
#include "features/printing/ui/designer/item_dialogs.h"
#include "toolkit/style/control_look.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>

namespace {

using enum LayoutItemType;

constexpr int ShortestLine = 21;
constexpr int NewTextFontSize = 200;
constexpr int NewLegendFontSize = 150;

bool AskFrameType(const Layout& layout, LayoutItem& frame)
{
    if (layout.frameMode != FrameMode::MultiFrame || !layout.GetMasterFrame())
        return true;
    const int index = RunSelectionWindow(FrameTypeNames().mid(1));
    frame.frameType = static_cast<FrameType>(index + 1);
    frame.frameId = NextFrameId();
    return index >= 0;
}

bool AskText(const Layout& layout, LayoutItem& field)
{
    field.text = ShowInputWindow({.caption = text::GridPlainText, .maxLength = LayoutItem::MaxTextLength}).value_or("");
    while (field.text.endsWith(u' '))
        field.text.chop(1);
    field.font = layout.textFont;
    field.fontSize = NewTextFontSize;
    return !field.text.isEmpty();
}

/// Nothing when the user cancels.
std::optional<LayoutItem> MakeItem(const Layout& layout, LayoutItemType type)
{
    LayoutItem item{.type = type};
    if (item.IsFrame() || item.IsText())
        return (item.IsFrame() ? AskFrameType(layout, item) : AskText(layout, item)) ? std::optional(item)
                                                                                     : std::nullopt;
    if (type == Legend) {
        item.font = layout.legendFont;
        item.fontSize = NewLegendFontSize;
        item.legendColumns = {LegendColumn::Number, LegendColumn::Name, LegendColumn::Unit, LegendColumn::Tag};
    } else {
        item.lineWidth = 1;
    }
    return item;
}

Rect EndsOf(const QLine& line)
{
    return {line.x1(), line.y1(), line.x2(), line.y2()};
}

} // namespace

LayoutCanvas::LayoutCanvas(LayoutEditor& editor, std::function<void()> changed)
    : SheetCanvas(std::move(changed)), m_editor(editor)
{
    m_lineTracker.SetGrid({1, 1});
    m_lineTracker.showHandles = true;
}

void LayoutCanvas::paintEvent(QPaintEvent* /*event*/)
{
    QPainter painter(this);
    painter.fillRect(rect(), DialogGradient(rect()));
    DrawDesignerPage(painter, m_editor.Geometry(), m_editor.currentPage);
    if (IsLineSelected())
        LineTrackerOf(*m_editor.SingleItem()).Draw(painter, false);
    else if (const std::optional<RectTracker> tracker = Tracker())
        tracker->Draw(painter);
    const std::optional<Drag>& drag = CurrentDrag();
    if (!drag || drag->now == drag->start)
        return;
    const LayoutItem* dragged = m_grip ? m_editor.SingleItem() : nullptr;
    RectTracker::DrawTrackerRect(painter, DraggedRect(*drag), dragged ? dragged->type == Circle : insertMode == Circle);
}

void LayoutCanvas::resizeEvent(QResizeEvent* /*event*/)
{
    m_editor.clientWidth = width();
}

bool LayoutCanvas::IsLineSelected()
{
    return m_editor.SingleItem() && m_editor.SingleItem()->type == Line;
}

std::optional<RectTracker> LayoutCanvas::Tracker()
{
    const std::optional<Rect> around = m_editor.SelectionRect();
    if (!around || IsLineSelected())
        return std::nullopt;
    return RectTracker(*around, m_editor.SingleItem() && !m_editor.SingleItem()->IsText());
}

CLineTracker& LayoutCanvas::LineTrackerOf(const LayoutItem& line)
{
    const PageGeometry geometry = m_editor.Geometry();
    if (const Rect ends = geometry.ItemToScreen(line); !m_lineTracker.IsTracking())
        m_lineTracker.line = {ends.left, ends.top, ends.right, ends.bottom};
    m_lineTracker.bounds = geometry.pageRect;
    return m_lineTracker;
}

bool LayoutCanvas::Hits(const LayoutItem& item, QPoint point)
{
    if (item.type == Line)
        return LineTrackerOf(item).HitTest(point) != CLineTracker::Part::Nothing;
    return m_editor.Geometry().ShownRect(item).ToQRect().normalized().contains(point);
}

/// Keeps a selection that the point is on.
void LayoutCanvas::SelectAt(QPoint point)
{
    if (IsLineSelected() ? Hits(*m_editor.SingleItem(), point) : Tracker() && Tracker()->HitTest(point))
        return;
    const std::vector<LayoutItem>& items = m_editor.layout.items;
    const bool onPage = m_editor.Geometry().pageRect.ToQRect().contains(point);
    int index = onPage ? static_cast<int>(items.size()) - 1 : -1;
    while (index >= 0 && !(items[index].page == m_editor.currentPage && Hits(items[index], point)))
        --index;
    m_editor.Select(index);
}

void LayoutCanvas::TrackLine(QPoint point)
{
    const QPointer<LayoutCanvas> alive = this;
    const QLine before = LineTrackerOf(*m_editor.SingleItem()).line;
    if (!m_lineTracker.TrackAt(*this, point) || !alive || !IsLineSelected())
        return;
    if (m_lineTracker.line != before && m_lineTracker.line != QLine(before.p2(), before.p1()))
        m_editor.PlaceSelection(EndsOf(m_lineTracker.line));
    Changed();
}

void LayoutCanvas::BeginInsert(QPoint point)
{
    const QPointer<LayoutCanvas> alive = this;
    if (insertMode == TextField || insertMode == InputField) {
        AddItem({point.x(), point.y(), point.x() + 1, point.y()});
    } else if (insertMode != Line) {
        BeginDrag(point);
    } else if (m_lineTracker.TrackRubberBand(*this, point) && alive) {
        const PageGeometry geometry = m_editor.Geometry();
        const QLine line(geometry.ClampToPage(m_lineTracker.line.p1()), geometry.ClampToPage(m_lineTracker.line.p2()));
        if (std::max(std::abs(line.dx()), std::abs(line.dy())) >= ShortestLine)
            AddItem(EndsOf(line));
    }
}

void LayoutCanvas::AddItem(const Rect& rect)
{
    const QPointer<LayoutCanvas> alive = this;
    const std::optional<LayoutItem> item = MakeItem(Layout(m_editor.layout), *std::exchange(insertMode, {}));
    if (!alive)
        return;
    if (item)
        m_editor.AddItem(*item, m_editor.Geometry().SnapToGrid(rect));
    Changed();
}

Rect LayoutCanvas::DraggedRect(const Drag& drag)
{
    const PageGeometry geometry = m_editor.Geometry();
    if (const std::optional<RectTracker> tracker = Tracker(); tracker && m_grip)
        return geometry.KeepOnPage(geometry.SnapToGrid(tracker->Dragged(*m_grip, drag.Distance())));
    return insertMode ? Drag{geometry.ClampToPage(drag.start), geometry.ClampToPage(drag.now)}.Band() : drag.Band();
}

void LayoutCanvas::OnPress(QPoint point)
{
    m_grip.reset();
    if (insertMode)
        return BeginInsert(point);
    SelectAt(point);
    if (IsLineSelected())
        return TrackLine(point);
    if (const std::optional<RectTracker> tracker = Tracker())
        m_grip = tracker->HitTest(point);
    BeginDrag(point);
}

void LayoutCanvas::OnDrop(const Drag& drag)
{
    const Rect rect = DraggedRect(drag);
    update();
    if (insertMode && !rect.IsEmpty())
        return AddItem(rect);
    if (!insertMode && drag.now != drag.start)
        m_grip ? m_editor.PlaceSelection(rect) : m_editor.Mark(rect);
}

void LayoutCanvas::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (const LayoutItem* item = m_editor.SingleItem(); !insertMode && item && Hits(*item, event->pos()))
        EditItemProperties();
}

void LayoutCanvas::EditItemProperties()
{
    const QPointer<LayoutCanvas> alive = this;
    LayoutItem item = *m_editor.SingleItem();
    const QSize paper(m_editor.layout.pageWidth, m_editor.layout.pageHeight);
    if (!RunItemDialog(item, paper, m_editor.Geometry().pageRect.ToQRect().size()) || !alive)
        return;
    *m_editor.SingleItem() = item;
    m_editor.RecordHistory();
    Changed();
}

void LayoutCanvas::UpdateCursor(QPoint point)
{
    const std::optional<RectTracker::Grip> grip = Tracker() ? Tracker()->HitTest(point) : std::nullopt;
    if (insertMode)
        setCursor(insertMode == TextField || insertMode == InputField ? Qt::IBeamCursor : Qt::CrossCursor);
    else if (grip)
        setCursor(RectTracker::CursorOf(*grip));
    else if (!IsLineSelected() || !LineTrackerOf(*m_editor.SingleItem()).OnSetCursor(*this, point))
        unsetCursor();
}
