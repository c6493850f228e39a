#pragma once

#include "features/printing/paint/designer/layout_editor.h"
#include "toolkit/editors/sheet_canvas.h"
#include "toolkit/frames/line_tracker.h"
#include "toolkit/frames/rect_tracker.h"

/// The current page of a designer, edited with mouse and keys. GUI thread only.
class LayoutCanvas : public SheetCanvas {
public:
    LayoutCanvas(LayoutEditor& editor, std::function<void()> changed);

    bool IsDragging() const override { return SheetCanvas::IsDragging() || m_lineTracker.IsTracking(); }
    void EditItemProperties();

    /// What the next click or drag creates; nothing in select mode.
    std::optional<LayoutItemType> insertMode;

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

    void OnPress(QPoint point) override;
    void OnDrop(const Drag& drag) override;
    void UpdateCursor(QPoint point) override;

    void MoveSelection(int stepsRight, int stepsDown) override { m_editor.MoveSelection(stepsRight, stepsDown); }
    void SelectAll() override { m_editor.Mark(std::nullopt); }
    void DeleteSelection() override { m_editor.DeleteSelection(); }
    void CopySelection() override { m_editor.CopyToItemBuffer(); }
    void PasteCopies() override { m_editor.PasteFromItemBuffer(); }
    void Undo() override { m_editor.HistoryBack(); }
    void Redo() override { m_editor.HistoryNext(); }

private:
    bool IsLineSelected();
    std::optional<RectTracker> Tracker();
    CLineTracker& LineTrackerOf(const LayoutItem& line);
    bool Hits(const LayoutItem& item, QPoint point);
    void SelectAt(QPoint point);
    void TrackLine(QPoint point);
    void BeginInsert(QPoint point);
    void AddItem(const Rect& rect);
    Rect DraggedRect(const Drag& drag);

    LayoutEditor& m_editor;
    CLineTracker m_lineTracker;
    std::optional<RectTracker::Grip> m_grip; ///< Without one, a drag draws a new item or a band.
};
