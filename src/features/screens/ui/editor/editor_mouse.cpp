#include "features/screens/ui/editor/screen_editor.h"

#include "engine/settings/files/file_selection.h"
#include "toolkit/frames/line_tracker.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

#include <QMouseEvent>

namespace {

using Purpose = SWTracker::Purpose;

/// A new line must be this long in one direction.
constexpr int ShortestLine = 21;
constexpr int NewTextCharacters = 3;

QSize SizeOfNewItem(SWItemType type, const QFontMetrics& metrics)
{
    switch (type) {
    case SWItemType::Text:
        return {NewTextCharacters * (metrics.horizontalAdvance(u'0') + 1), metrics.height()};
    case SWItemType::Led:
        return {40, 40};
    case SWItemType::BarGraph:
        return {100, 200};
    case SWItemType::AnalogMeter:
        return {80, 80};
    case SWItemType::Button:
        return {100, 30};
    case SWItemType::MultiBitmap:
        return {100, 100};
    case SWItemType::Video:
        return {50, 50};
    case SWItemType::Slider:
        return {150, 40};
    case SWItemType::Trend:
        return {200, 100};
    case SWItemType::Report:
        return {300, 200};
    default:
        return {0, 0};
    }
}

CLineTracker LineTrackerOf(const SWItemInfo& item)
{
    CLineTracker tracker;
    tracker.line = ItemLine(item);
    tracker.showHandles = true;
    return tracker;
}

SWTracker::Grip GripOfLine(const SWItemInfo& item, QPoint point)
{
    switch (LineTrackerOf(item).HitTest(point)) {
    case CLineTracker::Part::StartHandle:
        return SWTracker::Start;
    case CLineTracker::Part::EndHandle:
        return SWTracker::End;
    case CLineTracker::Part::Line:
        return SWTracker::Whole;
    default:
        return {};
    }
}

/// With the line's direction; empty for one that is too short.
QRect RectOfNewLine(const QLine& line, const QRect& area)
{
    if (std::max(std::abs(line.dx()), std::abs(line.dy())) < ShortestLine)
        return {0, 0, 0, 0};
    const auto inside = [&](QPoint end) {
        return QPoint(std::min(end.x(), area.right()), std::min(end.y(), area.bottom()));
    };
    return {inside(line.p1()), inside(line.p2())};
}

} // namespace

bool ScreenEditor::eventFilter(QObject*, QEvent* event)
{
    if (!MayEdit())
        return false;
    const auto* mouse = dynamic_cast<QMouseEvent*>(event);
    switch (event->type()) {
    case QEvent::ShortcutOverride:
        event->setAccepted(OnKey(*static_cast<QKeyEvent*>(event), true));
        return event->isAccepted();
    case QEvent::KeyPress:
        return OnKey(*static_cast<QKeyEvent*>(event), false);
    case QEvent::MouseButtonPress:
        if (m_tracker.IsTracking())
            m_tracker.Cancel();
        else if (mouse->button() == Qt::LeftButton)
            OnPress(mouse->pos(), mouse->modifiers().testFlag(Qt::ControlModifier));
        else if (mouse->button() == Qt::RightButton)
            TheCommandRegistry().Execute(Cmd::EditorZPosition);
        break;
    case QEvent::MouseButtonDblClick:
        m_tracker.Cancel();
        if (mouse->button() == Qt::LeftButton)
            TheCommandRegistry().Execute(Cmd::EditorItemConfiguration);
        break;
    case QEvent::MouseMove:
        if (!m_tracker.IsTracking()) {
            ShowCursor(mouse->pos());
            return true;
        }
        m_tracker.MoveTo(mouse->pos());
        break;
    case QEvent::MouseButtonRelease:
        if (m_tracker.IsTracking())
            OnRelease(mouse->pos());
        break;
    case QEvent::Resize:
        m_tracker.Cancel();
        return false;
    case QEvent::ContextMenu:
        break;
    default:
        return false;
    }
    m_area.update();
    return true;
}

int ScreenEditor::FindItemAt(QPoint point) const
{
    const std::vector<SWItemInfo>& items = m_editor.Design().items;
    for (int index = static_cast<int>(items.size()) - 1; index >= 0; --index) {
        const SWItemInfo& item = items[index];
        if (item.page == m_editor.CurrentPage() &&
            (item.type == SWItemType::Line ? !!GripOfLine(item, point) : ItemRect(item).contains(point)))
            return index;
    }
    return DesignEditor::NoItem;
}

SWTracker::Grip ScreenEditor::GripAt(QPoint point) const
{
    const SWItemInfo* item = m_editor.SelectedItem();
    if (!item)
        return m_editor.MultiSelectionRect().contains(point) ? SWTracker::Whole : SWTracker::Grip();
    return item->type == SWItemType::Line ? GripOfLine(*item, point) : SWTracker::HitTest(ItemRect(*item), point);
}

void ScreenEditor::ShowCursor(QPoint point)
{
    const SWItemInfo* item = m_editor.SelectedItem();
    if (!m_tool)
        m_area.setCursor(item && item->locked ? Qt::ArrowCursor : SWTracker::CursorOf(GripAt(point)));
}

void ScreenEditor::OnPress(QPoint point, bool toggles)
{
    if (m_tool)
        return PlaceItem(point);
    if (toggles) {
        if (const int hit = FindItemAt(point); hit != DesignEditor::NoItem)
            return m_editor.ToggleMember(hit);
        if (m_editor.HasMultiSelection())
            return;
    }
    if (!GripAt(point))
        m_editor.Select(FindItemAt(point));
    BeginItemDrag(point);
}

void ScreenEditor::BeginItemDrag(QPoint point)
{
    const SWItemInfo* item = m_editor.SelectedItem();
    if (m_editor.HasMultiSelection())
        m_tracker.Begin(Purpose::Group, SWTracker::Whole, m_editor.MultiSelectionRect(), point);
    else if (!item || item->locked)
        m_tracker.Begin(Purpose::RubberBand, SWTracker::End, QLine(point, point), point);
    else if (item->type == SWItemType::Line)
        m_tracker.Begin(Purpose::Line, GripAt(point), ItemLine(*item), point);
    else
        m_tracker.Begin(Purpose::Item, GripAt(point), ItemRect(*item), point);
}

void ScreenEditor::PlaceItem(QPoint point)
{
    using enum SWItemType;
    const SWItemType type = *m_tool;
    if (type == Line || type == Rectangle || type == Circle) {
        const Purpose purpose = type == Line     ? Purpose::NewLine
                                : type == Circle ? Purpose::NewCircle
                                                 : Purpose::NewRectangle;
        return m_tracker.Begin(purpose, SWTracker::End, QLine(point, point), point);
    }
    const QString file = type == Bitmap ? SelectImageFile() : type == Video ? SelectVideoFile() : QString();
    if (file.isEmpty() && (type == Bitmap || type == Video))
        return;
    CreateNewItem(type, {SnapToGrid(point), SizeOfNewItem(type, m_area.fontMetrics())}, file);
    Refresh();
}

void ScreenEditor::OnRelease(QPoint point)
{
    const SWTracker::Result drag = m_tracker.Finish(point);
    if (drag.purpose == Purpose::NewLine) {
        CreateNewItem(SWItemType::Line, RectOfNewLine(drag.line, m_area.rect()));
    } else if (drag.purpose == Purpose::NewRectangle || drag.purpose == Purpose::NewCircle) {
        if (m_tool && !drag.Rectangle().isEmpty())
            CreateNewItem(*m_tool, drag.Rectangle());
    } else if (!drag.moved) {
        if (drag.purpose == Purpose::Group)
            m_editor.Select(FindItemAt(point));
        return;
    } else if (drag.purpose == Purpose::RubberBand) {
        return m_editor.SelectWithin(drag.Rectangle());
    } else if (drag.purpose == Purpose::Group) {
        m_editor.MoveSelection(drag.line.p1() - m_editor.MultiSelectionRect().topLeft(), true);
    } else if (m_editor.SelectedItem()) {
        EndItemDrag(drag);
    }
    Refresh();
}

void ScreenEditor::EndItemDrag(const SWTracker::Result& drag)
{
    SWItemInfo item = *m_editor.SelectedItem();
    if (drag.purpose == Purpose::Line) {
        SetItemLine(item, drag.line);
    } else {
        drag.Rectangle().getRect(&item.left, &item.top, &item.width, &item.height);
        if (item.style.Has(SWStyle::KeepAspect) && drag.grip != SWTracker::Whole) {
            const SWPicture picture = item.type == SWItemType::Bitmap ? m_builder->PictureOf(item) : nullptr;
            item.height =
                std::max(static_cast<int>(static_cast<float>(item.width) / (picture ? picture->Aspect() : 1)), 1);
        }
    }
    m_editor.ReplaceSelectedItem(std::move(item));
}

void ScreenEditor::DrawSelection(QPainter& painter) const
{
    const SWItemInfo* selected = m_editor.SelectedItem();
    if (selected && selected->type == SWItemType::Line) {
        LineTrackerOf(*selected).Draw(painter, false);
    } else if (selected) {
        SWTracker::DrawHandles(painter, ItemRect(*selected), !selected->locked);
    } else if (m_editor.HasMultiSelection()) {
        SWTracker::DrawHandles(painter, m_editor.MultiSelectionRect(), false);
        for (const SWItemInfo& item : m_editor.Design().items) {
            if (item.selected)
                SWTracker::DrawHandles(painter, ItemRect(item), false);
        }
    }
    m_tracker.DrawTrackerRect(painter);
}
