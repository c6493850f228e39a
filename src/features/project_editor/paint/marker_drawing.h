#pragma once

#include <QPoint>

class QPainter;

/// In the painter's font and pen colour, from this top left corner. `scale` is device pixels per screen pixel.
void DrawMarker(QPainter& painter, QPoint corner, int kind, double scale = 1);
