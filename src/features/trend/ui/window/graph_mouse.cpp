#include "features/trend/ui/window/graph_mouse.h"

#include "common/connector.h"
#include "common/time/clock.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/paint/interaction/hover_text.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/dialogs/zoom_dialog.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "workbench/groups/texts.h"
#include "workbench/main/window_openers.h"

#include <QMouseEvent>
#include <QPainter>

#include <algorithm>

namespace {

constexpr int NarrowestBand = 4;
constexpr int TipHidingDistance = 3;
constexpr double RestSeconds = 0.2;
constexpr int TipOffset = 10;
constexpr int TipRoom = 150;

Point PointOf(const QPoint& point)
{
    return {point.x(), point.y()};
}

/// The number of the channel whose value axis lies under the point.
std::optional<int> AxisChannelAt(const GraphScreen& screen, Point point)
{
    const ChartLayout& layout = screen.chart.layout;
    const Rect axes{layout.plotLeft - layout.axesShown * layout.axisColumnWidth, screen.Plot().top, layout.plotLeft,
                    screen.Plot().bottom};
    if (screen.IsDigital() || !axes.Contains(point))
        return std::nullopt;
    const int slot = (point.x - axes.left) / layout.axisColumnWidth;
    const XCrossMarker* curve = slot < std::ssize(screen.chart.axisSlots) ? screen.chart.axisSlots[slot] : nullptr;
    return curve ? std::optional(curve->channelNumber) : std::nullopt;
}

} // namespace

GraphMouse::GraphMouse(GraphView& view) : m_view(view), m_state(view.State()) {}

bool GraphMouse::HandleEvent(QEvent& event)
{
    const auto mouse = [&event]() -> QMouseEvent& { return static_cast<QMouseEvent&>(event); };
    if (event.type() == QEvent::Leave) {
        m_mousePos.reset();
        HideTip();
    } else if (event.type() == QEvent::FocusOut && static_cast<QFocusEvent&>(event).reason() != Qt::PopupFocusReason) {
        ArmZoom(false);
    }
    if (!m_view.isEnabled())
        return false;

    switch (event.type()) {
    case QEvent::MouseButtonPress:
        OnButtonDown(mouse());
        break;
    case QEvent::MouseMove:
        OnMouseMove(PointOf(mouse().pos()));
        break;
    case QEvent::MouseButtonRelease:
        if (mouse().button() == Qt::LeftButton)
            m_view.RunBusy([&] { OnLButtonUp(mouse().modifiers().testFlag(Qt::AltModifier)); });
        break;
    case QEvent::MouseButtonDblClick:
        if (mouse().button() == Qt::LeftButton)
            m_view.RunBusy([&] { OnLButtonDblClk(PointOf(mouse().pos())); });
        break;
    case QEvent::ContextMenu:
        m_view.RunBusy([&] { OnContextMenu(static_cast<QContextMenuEvent&>(event)); });
        break;
    case QEvent::Wheel:
        if (!m_state.controlsShown)
            return false;
        if (const int turn = static_cast<QWheelEvent&>(event).angleDelta().y(); turn != 0)
            m_view.Controls().ScrollScreens(turn > 0);
        break;
    default:
        return false;
    }
    event.accept();
    return true;
}

void GraphMouse::ArmZoom(bool armed)
{
    m_zoomArmed = armed;
    if (armed) {
        m_view.setFocus();
        m_view.setCursor(Qt::CrossCursor);
    } else {
        m_view.unsetCursor();
    }
}

void GraphMouse::OnButtonDown(const QMouseEvent& event)
{
    m_lastActivityTime = GetLocalTimeSeconds();
    HideTip();
    if (m_view.IsBlocked())
        return;
    if (event.button() == Qt::LeftButton) {
        OnLButtonDown(PointOf(event.pos()), event.modifiers().testFlag(Qt::ControlModifier));
    } else if (event.button() == Qt::MiddleButton && m_state.controlsShown) {
        CenterValueAxes(m_state);
        m_view.RedrawScreens();
    }
}

void GraphMouse::OnLButtonDown(Point point, bool control)
{
    if (m_state.embedded)
        Connected<ProjectViews>().ActivateBaseWindow(m_state.project);
    if (!m_state.controlsShown || m_view.IsRedrawing() || point.y > m_state.screens.front().Plot().bottom)
        return;
    const std::optional<int> screen = FindScreenAt(m_state, point);
    if (control && !m_state.online && m_state.HasTimeAxis()) {
        m_band = {point, point, screen.value_or(0), true};
    } else if (screen) {
        m_draggedCursor = FindCursorAt(m_state, point.x);
        if (!m_draggedCursor && (m_zoomArmed || !m_state.online))
            m_band = {point, point, *screen, false};
    }
}

void GraphMouse::OnMouseMove(Point point)
{
    m_mousePos = point;
    m_lastActivityTime = GetLocalTimeSeconds();
    if (std::max(std::abs(point.x - m_hoverPos.x), std::abs(point.y - m_hoverPos.y)) >= TipHidingDistance)
        HideTip();
    if (m_band) {
        const Rect& plot = m_state.screens[m_band->screen].Plot();
        m_band->end = {std::max(std::min(point.x, plot.right), plot.left),
                       std::max(std::min(point.y, plot.bottom), plot.top)};
        m_view.update();
    } else if (m_draggedCursor && MoveCursorTo(m_state, *m_draggedCursor, PixelToTime(m_state, point.x))) {
        m_view.RedrawCursors();
    }
}

void GraphMouse::OnLButtonUp(bool alt)
{
    m_lastActivityTime = GetLocalTimeSeconds();
    m_draggedCursor.reset();
    const std::optional<Band> band = std::exchange(m_band, std::nullopt);
    if (!band)
        return;
    const auto [left, right] = std::minmax(band->anchor.x, band->end.x);
    const bool largeEnough = m_zoomArmed && m_state.online ? band->anchor != band->end : right - left >= NarrowestBand;
    ArmZoom(false);
    m_view.update();
    if (band->placesCursors) {
        PlaceCursorsAtRect(m_state, left, right);
        m_view.RedrawCursors();
    } else if (largeEnough) {
        const ZoomChoice choice = alt ? ZoomChoice{.x = true} : ZoomDialog().Ask();
        m_view.RedrawIf(ApplyRubberBandZoom(m_state, m_view.Zooms(), band->anchor, band->end, choice));
    }
}

void GraphMouse::PaintBand(QPainter& painter) const
{
    if (!m_band || m_band->anchor == m_band->end)
        return;
    const PainterState saved(painter);
    painter.setCompositionMode(QPainter::RasterOp_SourceXorDestination);
    painter.setPen(QPen(Qt::white, 0));
    DrawRectOutline(painter, m_band->anchor.x, m_band->anchor.y, m_band->end.x, m_band->end.y);
}

void GraphMouse::OnLButtonDblClk(Point point)
{
    CProject& project = m_state.project;
    if (!m_state.controlsShown || m_view.IsBlocked() || project.run.condition.Has(ProjectState::ConfigurationOpen))
        return;
    m_view.RedrawIf(ReloadChannelEvents(project));
    if (m_state.Has(GraphDisplayFlag::AlarmRanges) && m_state.HasTimeAxis() &&
        m_state.layout.alarmRangeBandRect.Contains(point)) {
        if (!project.IsRemoteView() || !project.files.dataBasePath.Get().isEmpty()) {
            OpenProjectWindow(project, WindowKind::AlarmHistory, WindowReuse::AlwaysNew,
                              AlarmHistoryRequest{PixelToTime(m_state, point.x)});
        }
        return;
    }
    for (int index = 0; index < m_state.screenCount; ++index) {
        const GraphScreen& screen = m_state.screens[index];
        const Rect& plot = screen.Plot();
        if (plot.Contains(point) && OpenEventAt(point, index))
            return;
        if (Rect{plot.left, plot.bottom, plot.right, screen.screenRect.bottom}.Contains(point))
            return ManualXZoom(m_view);
        if (const std::optional<int> channelNumber = AxisChannelAt(screen, point))
            return EditChannelDisplay(m_view, index, *channelNumber);
    }
}

bool GraphMouse::OpenEventAt(Point point, int screen)
{
    for (int position = 0; position < std::ssize(m_state.curveRecords); ++position) {
        if (!m_state.curveRecords[position])
            continue;
        for (const CurveNote& note : m_state.curveRecords[position]->notes) {
            if (note.drawnInChart[screen] && note.box.Contains(point)) {
                EditChannelEvents(m_view, position + 1, note.time);
                return true;
            }
        }
    }
    return false;
}

void GraphMouse::OnContextMenu(const QContextMenuEvent& event)
{
    if (m_state.embedded || !m_view.HasViewRight())
        return;
    m_contextMenuPos = PointOf(event.pos());
    if (!m_state.redrawBusy) {
        const CommandSet& commands = m_view.Commands();
        LoadTitledPopupMenu(commands.optionsMenu, LoadResourceText(text::Options), &commands)->exec(event.globalPos());
    }
}

void GraphMouse::UpdateHoverText()
{
    if (!m_mousePos || m_mousePos == m_hoverPos || m_hoverTip.IsShown() || m_band || m_draggedCursor ||
        m_view.IsRedrawing() || std::abs(GetLocalTimeSeconds() - m_lastActivityTime) <= RestSeconds ||
        !m_view.HasViewRight())
        return;
    m_hoverPos = *m_mousePos;
    const QString text = MakeHoverText(m_state, m_view.Picture(), m_hoverPos);
    if (text.isEmpty())
        return;
    const int width = std::max(m_view.fontMetrics().size(0, text).width() + TipOffset, TipRoom);
    m_hoverTip.Show(m_view, std::max(std::min(m_hoverPos.x + TipOffset, m_view.width() - width), 0),
                    std::max(std::min(m_hoverPos.y, m_view.height() - TipRoom), 0), text);
}
