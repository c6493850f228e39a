#include "features/printing/paint/item_drawing.h"

#include "common/numbers/numeric.h"
#include "toolkit/paint/di_bitmap.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/printing/paint/page_content.h"

#include <algorithm>

namespace {

using enum LayoutItemFlag;

constexpr QColor ShadowColor{0xC0, 0xC0, 0xC0};

int PenWidth(const LayoutItem& item, const ItemLook& look)
{
    return std::max(TruncateToInt(item.lineWidth * look.pixelsPerMillimetre), 1);
}

void DrawBox(QPainter& painter, const LayoutItem& item, const Rect& rect, const ItemLook& look, const QPen& pen,
             QPoint shadow)
{
    const bool circle = item.type == LayoutItemType::Circle;
    const bool rounded = item.flags.Has(Rounded) && !circle;
    const QPoint margin = rounded ? look.roundedMargin : item.IsFrame() ? look.frameMargin : QPoint();
    const QRect box = ToQRect(rect.Inflated(margin.x(), margin.y()));
    const auto draw = [&](const QRect& place, const QPen& outline, const QBrush& brush) {
        painter.setPen(outline);
        painter.setBrush(brush);
        if (circle)
            painter.drawEllipse(place);
        else
            painter.drawRoundedRect(place, rounded ? look.radius : 0, rounded ? look.radius : 0);
    };
    painter.setRenderHint(QPainter::Antialiasing, circle || rounded);
    if (item.flags.Has(Shadow)) {
        draw(box.translated(shadow), Qt::NoPen, ShadowColor);
        draw(box, Qt::NoPen, Qt::white);
    }
    draw(box, pen, item.flags.Has(Fill) ? QBrush(ToQColor(item.fillColor)) : QBrush());
}

void DrawLineItem(QPainter& painter, const LayoutItem& item, const Rect& ends, int width)
{
    const auto draw = [&](const QColor& color, int offset) {
        painter.setPen(QPen(color, width, Qt::SolidLine, Qt::RoundCap));
        painter.drawLine(QLine(ends.left, ends.top, ends.right, ends.bottom).translated(offset, offset));
    };
    if (item.flags.Has(Shadow))
        draw(ShadowColor, width);
    draw(ToQColor(item.color), 0);
}

void DrawPicture(QPainter& painter, const LayoutItem& item, const Rect& rect, const ItemLook& look)
{
    if (item.image && !rect.IsEmpty()) {
        item.image->Draw(painter, rect.left, rect.top, rect.Width(), rect.Height());
    } else if (look.showsPlaceholders) {
        painter.setPen(Qt::black);
        DrawRectOutline(painter, rect.left, rect.top, rect.right, rect.bottom);
        painter.drawLine(rect.left, rect.top, rect.right, rect.bottom);
        painter.drawLine(rect.left, rect.bottom, rect.right, rect.top);
    }
}

} // namespace

void DrawLayoutShape(QPainter& painter, const LayoutItem& item, const Rect& rect, const ItemLook& look)
{
    const PainterState state(painter);
    const int width = PenWidth(item, look);
    switch (item.type) {
    case LayoutItemType::OutputFrame:
        DrawBox(painter, item, rect, look,
                item.flags.Has(Border) || look.showsPlaceholders ? ThinPen(painter) : QPen(Qt::NoPen), look.shadow);
        break;
    case LayoutItemType::Bitmap:
        DrawPicture(painter, item, rect, look);
        break;
    case LayoutItemType::Line:
        DrawLineItem(painter, item, rect, width);
        break;
    case LayoutItemType::Rectangle:
    case LayoutItemType::Circle:
        DrawBox(painter, item, rect, look, QPen(ToQColor(item.color), width, Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin),
                look.shadow + QPoint(width / 2, width / 2));
        break;
    default:
        break;
    }
}
