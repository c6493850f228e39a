#include "toolkit/paint/primitives.h"

#include <QPainterPath>

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace {

constexpr Color White = Rgb(255, 255, 255);
constexpr Color Grey = Rgb(128, 128, 128);
constexpr Color LightGrey = Rgb(192, 192, 192);
constexpr Color Black = Rgb(0, 0, 0);

QPainterPath RoundedPath(const Rect& rect, int radius)
{
    const auto byte = static_cast<std::uint8_t>(radius);
    QPainterPath path;
    path.addRoundedRect(rect.ToQRect(), byte, byte);
    return path;
}

} // namespace

void DrawLine(QPainter& painter, int x1, int y1, int x2, int y2)
{
    const double steps = std::max(std::abs(double(x2) - x1), std::abs(double(y2) - y1));
    if (steps == 0)
        return;
    const QPoint last(x2 - qRound((double(x2) - x1) / steps), y2 - qRound((double(y2) - y1) / steps));
    if (steps == 1)
        painter.drawPoint(last);
    else
        painter.drawLine(QPoint(x1, y1), last);
}

void DrawRectOutline(QPainter& painter, int left, int top, int right, int bottom)
{
    const QLine edges[] = {
        {left, top, right, top}, {right, top, right, bottom}, {left, bottom, right, bottom}, {left, top, left, bottom}};
    painter.drawLines(edges, std::size(edges));
}

void DrawRectFrame(QPainter& painter, const Rect& rect)
{
    DrawRectOutline(painter, rect.left, rect.top, rect.right, rect.bottom);
}

void DrawRectOutlineColor(QPainter& painter, const Rect& rect, Color color)
{
    const PainterState state(painter);
    painter.setPen(ToQColor(color));
    DrawRectFrame(painter, rect);
}

void FillRectColor(QPainter& painter, const Rect& rect, Color color)
{
    painter.fillRect(rect.ToQRect().normalized(), ToQColor(color));
}

void FillGradientRect(QPainter& painter, const Rect& rect, Color first, Color second, Qt::Orientation direction)
{
    const QPointF end = direction == Qt::Vertical ? QPointF(rect.left, rect.bottom) : QPointF(rect.right, rect.top);
    QLinearGradient gradient(QPointF(rect.left, rect.top), end);
    gradient.setColorAt(0, ToQColor(first));
    gradient.setColorAt(1, ToQColor(second));
    painter.fillRect(rect.ToQRect().normalized(), gradient);
}

void Draw3DFrame(QPainter& painter, const Rect& rect, Relief relief)
{
    const Color lit = relief == Relief::Raised ? White : Grey;
    const Color shaded = relief == Relief::Raised ? Grey : White;
    FillRectColor(painter, {rect.left, rect.top, rect.left + 1, rect.bottom}, lit);
    FillRectColor(painter, {rect.left, rect.top, rect.right, rect.top + 1}, lit);
    FillRectColor(painter, {rect.right, rect.top + 1, rect.right + 1, rect.bottom}, shaded);
    FillRectColor(painter, {rect.left + 1, rect.bottom, rect.right, rect.bottom + 1}, shaded);
}

void DrawButtonDots(QPainter& painter, const Rect& rect, bool dark)
{
    constexpr int Dots = 3;
    constexpr int Pitch = 4;
    const int top = rect.bottom - 5;
    for (int dot = 0; dot < Dots; ++dot) {
        const int left = rect.left + rect.Width() / 2 - 5 + dot * Pitch;
        FillRectColor(painter, {left, top, left + 2, top + 2}, dark ? Black : LightGrey);
        FillRectColor(painter, {left, top, left + 1, top + 1}, Grey);
    }
}

void DrawButtonDots(QPainter& painter, const Rect& rect, bool dark, Color faceTop, Color faceBottom)
{
    FillRectColor(painter, rect, Grey);
    FillRectColor(painter, rect.Inflated(-1, -1), White);
    FillGradientRect(painter, rect.Inflated(-2, -2), faceTop, faceBottom, Qt::Vertical);
    DrawButtonDots(painter, rect, dark);
}

void DrawBall(QPainter& painter, const Rect& rect, Color color, BallStyle style)
{
    if (style == BallStyle::Button) {
        FillRectColor(painter, rect, LightGrey);
        Draw3DFrame(painter, {rect.left, rect.top, rect.right - 1, rect.bottom - 1}, Relief::Raised);
        FillRectColor(painter, rect.Inflated(-2, -2), color);
        return;
    }
    QRadialGradient shine(QPointF(0.5, 0.5), 0.5, QPointF(1.0 / 3, 1.0 / 3));
    shine.setCoordinateMode(QGradient::ObjectMode);
    shine.setColorAt(0, QColor(254, 254, 254));
    shine.setColorAt(1, ToQColor(color));
    const PainterState state(painter);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(shine);
    painter.drawEllipse(rect.ToQRect());
}

void DrawRoundRect(QPainter& painter, const QPen& pen, const Rect& rect, int radius)
{
    const PainterState state(painter);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.strokePath(RoundedPath(rect, radius), pen);
}

void FillRoundRect(QPainter& painter, const QBrush& brush, const Rect& rect, int radius)
{
    const PainterState state(painter);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(RoundedPath(rect, radius), brush);
}

void DrawColorSwatchItem(QPainter& painter, const Rect& rect, Color color)
{
    FillRectColor(painter, rect.Inflated(-1, -1), color);
}
