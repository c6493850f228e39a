#pragma once

#include "features/plc_editor/plc_editor.h"
#include "toolkit/editors/sheet_canvas.h"

/// The sheet of a PLC editor. GUI thread only.
class PLCCanvas : public SheetCanvas {
public:
    /// `follow` is called with the place to which something is dragged.
    PLCCanvas(PLCEditor& editor, std::function<void()> changed, std::function<void(QPoint)> follow);

    /// Copies and the items of a file may lie beyond the sheet. It grows, so that nobody loses them.
    void FitToItems();

protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

    void OnPress(QPoint point) override;
    void OnDrop(const Drag& drag) override;
    void UpdateCursor(QPoint point) override;

    void MoveSelection(int stepsRight, int stepsDown) override { m_editor.MoveSelectionByKey(stepsRight, stepsDown); }
    void SelectAll() override { m_editor.SelectAll(); }
    void DeleteSelection() override { m_editor.DeleteSelection(); }
    void CopySelection() override { m_editor.CopyToClipboard(); }
    void PasteCopies() override { m_editor.PasteFromClipboard(); }
    void Undo() override { m_editor.Undo(); }
    void Redo() override { m_editor.Redo(); }

private:
    enum class Dragged {
        Selection,
        NewSelection, ///< an item that this click selected
        Band,
        Wire
    };

    Dragged Grab(QPoint point);
    void DrawDrag(QPainter& painter, const Drag& drag) const;
    bool IsOnSelection(QPoint point) const;
    void Place(QPoint point);
    void EditSelectedItem();

    PLCEditor& m_editor;
    std::function<void(QPoint)> m_follow;
    Dragged m_dragged = Dragged::Band;
    PLCPin m_pin; ///< at which the dragged wire begins
};
