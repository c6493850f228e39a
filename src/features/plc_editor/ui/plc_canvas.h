#pragma once

#include "features/plc_editor/plc_editor.h"

#include <QWidget>

/// The sheet of a PLC editor, edited with mouse and keys. GUI thread only.
class PLCCanvas : public QWidget {
public:
    /// `changed` is called after every edit, `follow` with the place to which something is dragged.
    PLCCanvas(PLCEditor& editor, std::function<void()> changed, std::function<void(QPoint)> follow);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Drag {
        enum class Kind {
            Selection,
            Band,
            Wire
        };

        Kind kind = Kind::Band;
        QPoint start;
        QPoint now;
        PLCPin pin = {};              ///< at which a wire begins
        bool isNewlySelected = false; ///< the item, by this click

        bool IsClick() const;
        QPoint Distance() const { return now - start; }
        Rect Band() const;
    };

    Drag BeginDrag(QPoint point);
    void EndDrag(const Drag& drag);
    void DrawDrag(QPainter& painter) const;
    bool IsOnSelection(QPoint point) const;
    void Place(QPoint point);
    void EditSelectedItem();
    void UpdateCursor(QPoint point);
    bool HandleKey(int key, bool control, bool shift);

    PLCEditor& m_editor;
    std::function<void()> m_changed;
    std::function<void(QPoint)> m_follow;
    std::optional<Drag> m_drag;
};
