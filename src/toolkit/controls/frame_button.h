#pragma once

#include <QAbstractButton>

/// A small button with a glyph, to be placed inside another control's area.
class CFrameButton : public QAbstractButton {
public:
    enum class Kind {
        Blank = 0,
        UpArrow = 1,
        DownArrow = 2,
        SpinPair = 5,
        Ellipsis = 7,
        CloseCross = 8
    };

    /// With setAutoRepeat() a held button clicks every 100 ms while the mouse is on it.
    explicit CFrameButton(Kind kind, QWidget* parent = nullptr);

    /// Which half of a spin pair was pressed last.
    bool IsLowerHalf() const { return m_lowerHalf; }

    bool flat = false; ///< Highlight colours in place of the three-dimensional look.
    bool againstBorder = false;
    bool faceOnlyWhenHot = false; ///< Flat look only.

protected:
    bool hitButton(const QPoint& point) const override;
    void mousePressEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void PaintPart(QPainter& painter, const QRect& area, Kind glyph, bool pressed) const;
    void PaintFace(QPainter& painter, const QRect& area, bool pressed) const;
    QRect HalfRect(bool lower) const;

    Kind m_kind;
    bool m_lowerHalf = false;
};
