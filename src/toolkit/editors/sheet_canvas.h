#pragma once

#include "common/geometry/rect.h"

#include <QWidget>

#include <functional>
#include <optional>

/// A sheet whose items are edited with mouse and keys. GUI thread only.
class SheetCanvas : public QWidget {
public:
    /// `changed` is called after every edit.
    explicit SheetCanvas(std::function<void()> changed);

    virtual bool IsDragging() const { return m_drag.has_value(); }

protected:
    struct Drag {
        QPoint start;
        QPoint now;

        QPoint Distance() const { return now - start; }
        /// The rectangle between both.
        Rect Band() const;
    };

    /// The left button went down. `BeginDrag` follows the mouse from there.
    virtual void OnPress(QPoint point) = 0;
    /// The drag ended there, and is no longer drawn.
    virtual void OnDrop(const Drag& drag) = 0;
    virtual void UpdateCursor(QPoint point) = 0;

    // What the keys do.
    /// By grid steps.
    virtual void MoveSelection(int stepsRight, int stepsDown) = 0;
    virtual void SelectAll() = 0;
    virtual void DeleteSelection() = 0;
    virtual void CopySelection() = 0;
    virtual void PasteCopies() = 0;
    virtual void Undo() = 0;
    virtual void Redo() = 0;

    void BeginDrag(QPoint point) { m_drag = {point, point}; }
    const std::optional<Drag>& CurrentDrag() const { return m_drag; }
    /// After an edit.
    void Changed() { m_changed(); }

    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    bool HandleKey(const QKeyEvent& event);

    std::function<void()> m_changed;
    std::optional<Drag> m_drag;
};
