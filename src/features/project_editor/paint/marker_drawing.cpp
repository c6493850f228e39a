#include "features/project_editor/paint/marker_drawing.h"

#include "features/project_editor/grid_cells.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

namespace {

enum Symbol {
    Cross = 1,
    Square = 2,
    FilledSquare = 3
};

constexpr int LineY = 10;

} // namespace

void DrawMarker(QPainter& painter, QPoint corner, int kind, double scale)
{
    if (kind < Cross || kind > FilledSquare) {
        TextOutString(painter, corner.x(), corner.y(), MarkerNames().value(kind));
        return;
    }
    const PainterState state(painter);
    painter.translate(corner);
    painter.scale(scale, scale);
    painter.setPen(QPen(painter.pen().color(), 1));
    if (kind == Cross) {
        painter.drawLine(2, LineY, 34, LineY);
        painter.drawLine(17, 7, 23, 13);
        painter.drawLine(17, 13, 23, 7);
        return;
    }
    painter.drawLine(2, LineY, 39, LineY);
    painter.setBrush(kind == FilledSquare ? painter.pen().color() : QColor(Qt::white));
    painter.drawRect(17, 7, 5, 6);
}
