#pragma once

#include "features/printing/paint/designer/layout_editor.h"
#include "toolkit/frames/line_tracker.h"
#include "toolkit/frames/rect_tracker.h"

#include <QWidget>

#include <functional>

/// The current page of a designer, edited with mouse and keys. GUI thread only.
class LayoutCanvas : public QWidget {
public:
    /// `changed` is called after every edit.
    LayoutCanvas(LayoutEditor& editor, std::function<void()> changed);

    bool IsDragging() const { return m_drag.has_value() || m_lineTracker.IsTracking(); }
    void EditItemProperties();

    /// What the next click or drag creates; nothing in select mode.
    std::optional<LayoutItemType> insertMode;

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    /// Without a grip, a new item or a band is being drawn.
    struct Drag {
        QPoint start;
        QPoint now;
        std::optional<RectTracker::Grip> grip = {};
    };

    bool IsLineSelected();
    std::optional<RectTracker> Tracker();
    CLineTracker& LineTrackerOf(const LayoutItem& line);
    bool Hits(const LayoutItem& item, QPoint point);
    void SelectAt(QPoint point);
    void TrackLine(QPoint point);
    void BeginInsert(QPoint point);
    void AddItem(const Rect& rect);
    Rect DraggedRect();
    void UpdateCursor(QPoint point);
    bool HandleKey(int key, bool control, bool shift);

    LayoutEditor& m_editor;
    std::function<void()> m_changed;
    CLineTracker m_lineTracker;
    std::optional<Drag> m_drag;
};
