#pragma once

#include "toolkit/controls/wheel_steps.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/frames/x_view.h"

#include <optional>

class GraphView;
class QScrollBar;

/// The values of a trend's channels at its cursors, in a window of their own. GUI thread only.
class CursorView : public XView {
public:
    explicit CursorView(GraphView& trend);

    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings(); }

    void OnCursorsChanged();
    /// Draws nothing from now on, and closes the window.
    void OnTrendGone();

protected:
    void OnDraw(QPainter& painter) override;
    void keyPressEvent(QKeyEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    GraphView* m_trend;
    QScrollBar* m_scrollBar;
    WheelSteps m_wheel;
};

/// Null when there is no MDI area.
CursorView* OpenCursorWindow(GraphView& trend, const std::optional<QRect>& placement);
