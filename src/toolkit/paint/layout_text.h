#pragma once

#include "toolkit/paint/qt_geometry.h"

#include <QFontMetrics>
#include <QPainter>

/// The grid of a table in a print layout.
struct LayoutTextMetrics {
    int characterWidth = 0;
    int lineHeight = 0;
    int rowHeight = 0;
};

/// Makes the painter write in the font and colour of a layout item.
inline LayoutTextMetrics SetupLayoutTextFont(QPainter& painter, const QFont& font, Color color)
{
    painter.setFont(font);
    painter.setPen(ToQColor(color));
    const QFontMetrics metrics = painter.fontMetrics();
    const int lineHeight = metrics.height() - metrics.height() / 10;
    return {metrics.horizontalAdvance('X') + 1, lineHeight, lineHeight + lineHeight / 3};
}
