#pragma once

// Between the stored colours and rectangles and Qt's.

#include "common/geometry/color.h"
#include "common/geometry/rect.h"

#include <QColor>
#include <QRect>

inline QColor ToQColor(Color color)
{
    return {RedOf(color), GreenOf(color), BlueOf(color)};
}

inline Color ToColor(const QColor& color)
{
    return Rgb(color.red(), color.green(), color.blue());
}

inline QRect ToQRect(const Rect& rect)
{
    return rect.ToQRect();
}

inline Rect ToRect(const QRect& rect)
{
    return Rect::FromQRect(rect);
}
