#include "toolkit/controls/frame_button.h"

#include "toolkit/paint/hls_color.h"
#include "toolkit/paint/widget_drawing.h"
#include "toolkit/style/control_colours.h"

#include <QMouseEvent>
#include <qdrawutil.h>

namespace {

constexpr int RepeatPeriodMs = 100;
constexpr int ArrowRows = 4;
constexpr int SpinArrowRows = 3;
constexpr QColor FlatPressedGlyph(240, 240, 240);

void DrawCross(QPainter& painter, const QRect& area)
{
    const QRect third =
        area.adjusted(area.width() / 3 - 1, area.height() / 3 - 1, -area.width() / 3, -area.height() / 3);
    for (const int shift : {0, 1}) {
        painter.drawLine(third.left() + shift, third.top(), third.right() - 1 + shift, third.bottom());
        painter.drawLine(third.right() - shift, third.top(), third.left() + 1 - shift, third.bottom());
    }
}

} // namespace

CFrameButton::CFrameButton(Kind kind, QWidget* parent) : QAbstractButton(parent), m_kind(kind)
{
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::NoFocus);
    setAutoRepeatDelay(RepeatPeriodMs);
    setAutoRepeatInterval(RepeatPeriodMs);
}

bool CFrameButton::hitButton(const QPoint& point) const
{
    return (m_kind == Kind::SpinPair ? HalfRect(m_lowerHalf) : rect()).contains(point);
}

void CFrameButton::mousePressEvent(QMouseEvent* event)
{
    m_lowerHalf = HalfRect(true).contains(event->position().toPoint());
    QAbstractButton::mousePressEvent(event);
}

QRect CFrameButton::HalfRect(bool lower) const
{
    const int middle = height() / 2;
    return lower ? QRect(0, middle, width(), height() - middle) : QRect(0, 0, width(), middle);
}

void CFrameButton::paintEvent(QPaintEvent* /*event*/)
{
    QPainter painter(this);
    if (m_kind != Kind::SpinPair) {
        PaintPart(painter, rect(), m_kind, isDown());
        return;
    }
    PaintPart(painter, HalfRect(false), Kind::UpArrow, isDown() && !m_lowerHalf);
    PaintPart(painter, HalfRect(true), Kind::DownArrow, isDown() && m_lowerHalf);
}

void CFrameButton::PaintPart(QPainter& painter, const QRect& area, Kind glyph, bool pressed) const
{
    PaintFace(painter, area, pressed);
    const QColor normal = isEnabled() ? QColor(Qt::black) : DisabledTextColour;
    painter.setPen(flat && pressed ? FlatPressedGlyph : normal);

    const QRect place = pressed && !flat ? area.translated(1, 1) : area;
    const int rows = m_kind == Kind::SpinPair ? SpinArrowRows : ArrowRows;
    const int top = place.top() + (place.height() - rows) / 2;
    if (glyph == Kind::UpArrow)
        DrawArrowGlyph(painter, {place.center().x(), top}, rows, Qt::UpArrow);
    else if (glyph == Kind::DownArrow)
        DrawArrowGlyph(painter, {place.center().x(), top + rows - 1}, rows, Qt::DownArrow);
    else if (glyph == Kind::Ellipsis)
        painter.drawText(place, Qt::AlignHCenter | Qt::AlignBottom, "...");
    else if (glyph == Kind::CloseCross)
        DrawCross(painter, place);
}

void CFrameButton::PaintFace(QPainter& painter, const QRect& area, bool pressed) const
{
    if (!flat) {
        painter.fillRect(area, palette().button());
        qDrawWinButton(&painter, againstBorder ? area.adjusted(1, 1, 0, 0) : area, palette(), pressed);
    } else if (isEnabled() && (underMouse() || pressed)) {
        const Color highlight = ToColor(palette().color(QPalette::Highlight));
        painter.fillRect(area, ToQColor(pressed ? TransformHls(highlight, 50, -50) : TransformHls(highlight, 70, -57)));
        DrawFrameInside(painter, area, ToQColor(highlight));
    } else if (!faceOnlyWhenHot) {
        painter.fillRect(area, palette().button());
        DrawFrameInside(painter, area, againstBorder ? ShadowColour : QColor(Qt::white));
    }
}
