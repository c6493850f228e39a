#pragma once

// The primitives for code that has Qt's rectangles and colours in hand, as widgets and styles do.

#include "toolkit/paint/primitives.h"

/// A one-pixel frame on the outermost pixels of the rectangle.
inline void DrawFrameInside(QPainter& painter, const QRect& rect, const QColor& color)
{
    DrawRectOutlineColor(painter, ToRect(rect.adjusted(0, 0, -1, -1)), ToColor(color));
}

inline void FillGradientRect(QPainter& painter, const QRect& rect, const QColor& first, const QColor& second,
                             Qt::Orientation direction)
{
    FillGradientRect(painter, ToRect(rect), ToColor(first), ToColor(second), direction);
}

/// A filled triangle of `rows` lines in the pen's colour, pointing up or down.
inline void DrawArrowGlyph(QPainter& painter, QPoint apex, int rows, Qt::ArrowType direction)
{
    for (int i = 0; i < rows; ++i)
        painter.fillRect(apex.x() - i, apex.y() + (direction == Qt::DownArrow ? -i : i), 2 * i + 1, 1,
                         painter.pen().color());
}
