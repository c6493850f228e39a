#include "features/trend/ui/window/axis_button.h"

#include <QPainter>

namespace {

constexpr double SignRadius = 3;
constexpr double DotRadius = 1.1;
constexpr double DotDistance = 4;

} // namespace

AxisButton::AxisButton(Sign sign, QWidget* parent) : QAbstractButton(parent), m_sign(sign)
{
    setFocusPolicy(Qt::NoFocus);
    setCursor(Qt::ArrowCursor);
    setAttribute(Qt::WA_NoMousePropagation);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
}

void AxisButton::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setPen(palette().color(QPalette::Dark));
    painter.setBrush(palette().color(isDown() ? QPalette::Mid : QPalette::Button));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));

    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(palette().color(QPalette::ButtonText));
    painter.translate(QRectF(rect()).center());
    if (m_sign == Sign::List) {
        for (const double y : {-DotDistance, 0.0, DotDistance})
            painter.drawEllipse(QPointF(0, y), DotRadius, DotRadius);
        return;
    }
    const double tip = (m_sign == Sign::Up ? -SignRadius : SignRadius) * 2 / 3;
    painter.drawPolygon(QPolygonF({{0, tip}, {-SignRadius, -tip}, {SignRadius, -tip}}));
}
