#pragma once

// The look of the items, on paper and in the designer. Rectangles are in the painter's pixels.

#include "common/geometry/rect.h"
#include "features/printing/paint/layout.h"

class QPainter;

/// The measures that differ between paper and screen, in pixels.
struct ItemLook {
    QPoint frameMargin;
    QPoint roundedMargin; ///< by which rounded edges lie outside the rectangle
    int radius = 0;
    QPoint shadow;
    double pixelsPerMillimetre = 1; ///< for line widths
    /// The designer outlines every frame, and shows a missing picture.
    bool showsPlaceholders = false;
};

/// Draws an output frame, a bitmap, a line, a rectangle or a circle; nothing for other items.
void DrawLayoutShape(QPainter& painter, const LayoutItem& item, const Rect& rect, const ItemLook& look);
