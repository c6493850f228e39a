#include "toolkit/bars/x_status_bar.h"

#include <QMouseEvent>
#include <QPainter>
#include <QProgressBar>
#include <QStyle>
#include <qdrawutil.h>

#include <algorithm>
#include <utility>

namespace {

constexpr int AnimationPeriodMs = 100;
constexpr int PanePadding = 6;
constexpr int PaneGap = 2;
constexpr int GripWidth = 18;
constexpr int LeastStretchWidth = 20;

Qt::Alignment AlignmentOf(Flags<PaneFlag> flags)
{
    const auto horizontal = flags.Has(XPANE_RIGHT) ? Qt::AlignRight : Qt::AlignLeft;
    const auto vertical = flags.Has(XPANE_BOTTOM) ? Qt::AlignBottom : Qt::AlignTop;
    return (flags.Has(XPANE_CENTER) ? Qt::AlignHCenter : horizontal) |
           (flags.Has(XPANE_VCENTER) ? Qt::AlignVCenter : vertical);
}

/// Moves the content on by one pixel: tiles repeat seamlessly, single content re-enters at the far edge.
QRect Scroll(XPaneInfo& info, QRect rect, QSize content)
{
    const auto step = [tiled = info.flags.Has(XPANE_TILE)](int& offset, int extent, int room) {
        if (++offset > extent)
            offset = tiled ? 1 : -room;
        return offset;
    };
    if (info.flags.Has(XPANE_SCROLL_X))
        rect.setLeft(rect.left() - step(info.scrollOffset.rx(), content.width(), rect.width()));
    if (info.flags.Has(XPANE_SCROLL_Y))
        rect.setTop(rect.top() - step(info.scrollOffset.ry(), content.height(), rect.height()));
    return rect;
}

/// Calls `draw` with the rectangle from each tile's corner to the pane's far corner.
template <class Draw>
void ForEachTile(const QRect& rect, QSize tile, bool across, bool down, Draw draw)
{
    for (int x = rect.left(); x <= (across ? rect.right() : rect.left()); x += std::max(1, tile.width())) {
        for (int y = rect.top(); y <= (down ? rect.bottom() : rect.top()); y += std::max(1, tile.height()))
            draw(QRect(QPoint(x, y), rect.bottomRight()));
    }
}

void DrawTextPane(QPainter& painter, XPaneInfo& info, const QRect& paneRect, QString text)
{
    if (text.isEmpty())
        return;
    const bool tiled = info.flags.Has(XPANE_TILE);
    if (tiled)
        text += "  ";
    Flags<PaneFlag> format = info.flags;
    if (format.Has(XPANE_SCROLL_X))
        format.Clear({XPANE_CENTER, XPANE_RIGHT});

    const QSize size(painter.fontMetrics().horizontalAdvance(text), painter.fontMetrics().height());
    ForEachTile(Scroll(info, paneRect, size), size, tiled && format.Has(XPANE_SCROLL_X),
                tiled && format.Has(XPANE_SCROLL_Y),
                [&](const QRect& rect) { painter.drawText(rect, AlignmentOf(format).toInt(), text); });
}

void DrawBitmapPane(QPainter& painter, XPaneInfo& info, const QRect& paneRect, const QString& name)
{
    const QPixmap bitmap(name);
    if (bitmap.isNull())
        return;
    const bool scrollX = info.flags.Has(XPANE_SCROLL_X);
    const bool scrollY = info.flags.Has(XPANE_SCROLL_Y);
    const QRect rect = Scroll(info, paneRect, bitmap.size());
    const auto drawAtCorner = [&](const QRect& tile) { painter.drawPixmap(tile.topLeft(), bitmap); };
    if (info.flags.Has(XPANE_TILE))
        ForEachTile(rect, bitmap.size(), scrollX || !scrollY, scrollY || !scrollX, drawAtCorner);
    else if (scrollX || scrollY)
        drawAtCorner(rect);
    else if (info.flags.Has(XPANE_STRETCH))
        painter.drawPixmap(rect, bitmap);
    else
        drawAtCorner(QStyle::alignedRect(Qt::LeftToRight, AlignmentOf(info.flags), bitmap.size(), rect));
}

} // namespace

XStatusBar::XStatusBar(QWidget* parent) : QStatusBar(parent)
{
    setMouseTracking(true);
    connect(this, &QStatusBar::messageChanged, this, [this] { update(); });
}

void XStatusBar::SetIndicators(const std::vector<Indicator>& indicators)
{
    for (const Pane& pane : m_panes)
        delete pane.control;
    m_panes.clear();
    for (const Indicator& indicator : indicators)
        m_panes.push_back({indicator, fontMetrics().horizontalAdvance(indicator.text)});
    if (!m_panes.empty())
        m_panes.front().style = PaneStyle::Stretch;
    update();
}

void XStatusBar::SetPaneType(int index, Flags<PaneFlag> flags)
{
    Pane& pane = At(index);
    pane.info.flags = flags;
    if (!flags.Has(XPANE_PROGRESS)) {
        delete std::exchange(pane.control, nullptr);
    } else if (!pane.control) {
        pane.control = new QProgressBar(this);
        pane.control->setTextVisible(false);
        pane.control->setValue(0);
        PlaceProgressPanes();
        pane.control->show();
    }
    update();
}

void XStatusBar::SetPaneBkColor(int index, const QColor& enabled, const QColor& disabled)
{
    GetPane(index).enabled.bkColor = enabled;
    GetPane(index).disabled.bkColor = disabled;
    update();
}

void XStatusBar::SetPaneTextColor(int index, const QColor& enabled, const QColor& disabled)
{
    GetPane(index).enabled.textColor = enabled;
    GetPane(index).disabled.textColor = disabled;
    update();
}

void XStatusBar::SetPaneTexts(int index, const QString& enabled, const QString& disabled)
{
    GetPane(index).enabled.string = enabled;
    GetPane(index).disabled.string = disabled;
    update();
}

int XStatusBar::SetPaneProgressPos(int index, int position)
{
    QProgressBar* control = GetPaneControl(index);
    if (!control)
        return -1;
    const int previous = control->value();
    control->setValue(std::clamp(position, control->minimum(), control->maximum()));
    return previous;
}

void XStatusBar::SetPaneProgressRange(int index, int lower, int upper)
{
    if (QProgressBar* control = GetPaneControl(index))
        control->setRange(lower, upper);
    update();
}

void XStatusBar::SavePane(int index)
{
    m_storedPanes.try_emplace(index, GetPane(index));
}

void XStatusBar::RestorePane(int index)
{
    if (const auto stored = m_storedPanes.extract(index)) {
        GetPane(index) = stored.mapped();
        delete std::exchange(At(index).control, nullptr);
    }
    update();
}

Flags<PaneStyle> XStatusBar::ChangePaneStyle(int index, Flags<PaneStyle> style)
{
    const Flags<PaneStyle> old = std::exchange(At(index).style, style);
    if (old != style) {
        PlaceProgressPanes();
        update();
    }
    return old;
}

int XStatusBar::ChangePaneWidth(int index, int width)
{
    const int old = std::exchange(At(index).width, width);
    PlaceProgressPanes();
    update();
    return old;
}

void XStatusBar::EnablePane(int index, bool enable)
{
    Flags<PaneStyle> style = QueryPaneStyle(index);
    style.Assign(PaneStyle::Disabled, !enable);
    ChangePaneStyle(index, style);
}

QRect XStatusBar::GetItemRect(int index) const
{
    int spare = width() - (window()->isMaximized() ? 0 : GripWidth);
    for (const Pane& pane : m_panes)
        spare -= pane.width + PanePadding + PaneGap;

    // In a narrow window the leftmost panes move out of sight rather than the alarm and run indicators.
    int left = PaneGap + std::min(0, spare - LeastStretchWidth);
    spare = std::max(spare, LeastStretchWidth);
    for (int i = 0;; ++i) {
        const int extent =
            At(i).width + PanePadding + (At(i).style.Has(PaneStyle::Stretch) ? std::exchange(spare, 0) : 0);
        if (i == index)
            return {left, PaneGap, extent, height() - PaneGap};
        left += extent + PaneGap;
    }
}

int XStatusBar::HitTest(QPoint point) const
{
    for (int index = 0; index < PaneCount(); ++index) {
        if (GetItemRect(index).contains(point))
            return index;
    }
    return -1;
}

bool XStatusBar::event(QEvent* event)
{
    switch (event->type()) {
    case QEvent::MouseMove:
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
        if (const auto& mouse = *static_cast<QMouseEvent*>(event); onMouse)
            onMouse(HitTest(mouse.position().toPoint()), mouse);
        break;
    case QEvent::Resize:
        PlaceProgressPanes();
        break;
    default:
        break;
    }
    return QStatusBar::event(event);
}

void XStatusBar::paintEvent(QPaintEvent* /*event*/)
{
    QPainter painter(this);
    painter.fillRect(rect(), palette().button());
    for (int index = 0; index < PaneCount(); ++index)
        PaintPane(painter, index);

    if (std::ranges::none_of(m_panes, [](const Pane& pane) { return pane.info.flags.HasAny(XPANE_ANIMATION_MASK); }))
        m_animation.stop();
    else if (!m_animation.isActive())
        m_animation.start(AnimationPeriodMs, this);
}

void XStatusBar::PaintPane(QPainter& painter, int index)
{
    Pane& pane = At(index);
    const XPaneInfo::Look& look = pane.style.Has(PaneStyle::Disabled) ? pane.info.disabled : pane.info.enabled;
    const QRect item = GetItemRect(index);
    if (pane.style.Has(PaneStyle::PopOut))
        qDrawShadePanel(&painter, item, palette());

    const QRect rect = item.adjusted(1, -1, -1, -2);
    painter.save();
    painter.fillRect(rect, look.bkColor);
    painter.setClipRect(rect);
    painter.setFont(pane.info.font.value_or(font()));
    painter.setPen(look.textColor);
    const Flags<PaneFlag> kind = pane.info.flags & XPANE_KIND_MASK;
    if (kind == XPANE_TEXT || kind == XPANE_TEXT2) {
        const QString paneText = index == 0 && !currentMessage().isEmpty() ? currentMessage() : pane.indicator.text;
        DrawTextPane(painter, pane.info, rect, look.string.isEmpty() ? paneText : look.string);
    } else if (kind == XPANE_BITMAP) {
        DrawBitmapPane(painter, pane.info, rect, look.string);
    }
    painter.restore();
}

void XStatusBar::PlaceProgressPanes()
{
    for (int index = 0; index < PaneCount(); ++index) {
        if (QProgressBar* control = GetPaneControl(index))
            control->setGeometry(GetItemRect(index).adjusted(0, -2, 0, -1));
    }
}

void XStatusBar::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_animation.timerId())
        update();
}
