#pragma once

#include "common/geometry/rect.h"
#include "common/time/time_value.h"
#include "toolkit/frames/tip_box.h"

#include <optional>

class GraphView;
class QContextMenuEvent;
class QEvent;
class QMouseEvent;
class QPainter;
struct GraphState;

/// What the mouse does in a trend view: the rubber band, dragging cursors, double clicks, the context menu and the
/// hover text. GUI thread only.
class GraphMouse {
public:
    explicit GraphMouse(GraphView& view);

    /// False for an event that is not its business.
    bool HandleEvent(QEvent& event);

    /// While it is armed, a press starts a band in any window.
    void ArmZoom(bool armed);
    bool IsDraggingCursor() const { return m_draggedCursor.has_value(); }
    Point ContextMenuPos() const { return m_contextMenuPos; }
    void PaintBand(QPainter& painter) const;

    /// For the view's timer: names the curve under a resting mouse.
    void UpdateHoverText();
    void HideTip() { m_hoverTip.Hide(); }

private:
    struct Band {
        Point anchor;
        Point end;
        int screen = 0;
        bool placesCursors = false;
    };

    void OnButtonDown(const QMouseEvent& event);
    void OnLButtonDown(Point point, bool control);
    void OnMouseMove(Point point);
    void OnLButtonUp(bool alt);
    void OnLButtonDblClk(Point point);
    bool OpenEventAt(Point point, int screen);
    void OnContextMenu(const QContextMenuEvent& event);

    GraphView& m_view;
    GraphState& m_state;
    bool m_zoomArmed = false;
    std::optional<Band> m_band;
    std::optional<int> m_draggedCursor;
    std::optional<Point> m_mousePos; ///< none outside the view
    Point m_hoverPos{-1, -1};
    Point m_contextMenuPos{-1, -1};
    TimeValue m_lastActivityTime = 0;
    TipBox m_hoverTip;
};
