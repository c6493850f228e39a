#pragma once

// Lines, fills and shapes in whole pixels. They leave the painter's state as it was. Any thread that owns the painter.

#include "toolkit/paint/qt_geometry.h"

#include <QPainter>

/// Restores the painter's pen, brush, font, clip and hints at the end of a scope.
class PainterState {
public:
    explicit PainterState(QPainter& painter) : m_painter(painter) { painter.save(); }
    ~PainterState() { m_painter.restore(); }
    PainterState(const PainterState&) = delete;
    PainterState& operator=(const PainterState&) = delete;

private:
    QPainter& m_painter;
};

/// With the current pen. The end point is left out.
void DrawLine(QPainter& painter, int x1, int y1, int x2, int y2);

/// With the current pen, through all four corners: the right and bottom edges are drawn too.
void DrawRectOutline(QPainter& painter, int left, int top, int right, int bottom);
void DrawRectFrame(QPainter& painter, const Rect& rect);
void DrawRectOutlineColor(QPainter& painter, const Rect& rect, Color color);

void FillRectColor(QPainter& painter, const Rect& rect, Color color);

/// From `first` at the left or top to `second` at the right or bottom.
void FillGradientRect(QPainter& painter, const Rect& rect, Color first, Color second, Qt::Orientation direction);

enum class Relief {
    Raised,
    Sunken
};
/// White and grey edges, on the rectangle's left and top and just outside its right and bottom.
void Draw3DFrame(QPainter& painter, const Rect& rect, Relief relief);

/// The three dots that mark a button which opens a choice.
void DrawButtonDots(QPainter& painter, const Rect& rect, bool dark);
/// The same on a flat button face with a vertical gradient.
void DrawButtonDots(QPainter& painter, const Rect& rect, bool dark, Color faceTop, Color faceBottom);

enum class BallStyle {
    Ball = 0,
    Button = 1
};
void DrawBall(QPainter& painter, const Rect& rect, Color color, BallStyle style = BallStyle::Ball);

/// Only the low byte of the radius counts.
void DrawRoundRect(QPainter& painter, const QPen& pen, const Rect& rect, int radius);
void FillRoundRect(QPainter& painter, const QBrush& brush, const Rect& rect, int radius);

/// A colour field that leaves one pixel free on each side.
void DrawColorSwatchItem(QPainter& painter, const Rect& rect, Color color);
