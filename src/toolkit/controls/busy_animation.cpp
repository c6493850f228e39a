#include "toolkit/controls/busy_animation.h"

#include "toolkit/style/icons.h"

#include <QPainter>
#include <QTimer>

#include <cmath>
#include <numbers>

namespace {

constexpr int Side = 32;
constexpr int TransferExtraWidth = 150;
constexpr int FrameCount = 24;
constexpr std::chrono::milliseconds FramePeriod{70};
constexpr QColor InkColour{0x1F, 0x56, 0xC4};
constexpr QPointF Centre{Side / 2.0, Side / 2.0};

/// `turn` runs from 0 to 1, clockwise from the top.
QPointF OnCircle(double turn, double radius)
{
    const double angle = 2 * std::numbers::pi * turn;
    return Centre + radius * QPointF(std::sin(angle), -std::cos(angle));
}

void PaintWheel(QPainter& painter, double phase)
{
    constexpr int Spokes = 12;
    for (int spoke = 0; spoke < Spokes; ++spoke) {
        const double turn = static_cast<double>(spoke) / Spokes;
        painter.setOpacity(1 - 0.85 * std::fmod(phase - turn + 1, 1));
        painter.drawLine(OnCircle(turn, 7), OnCircle(turn, 13));
    }
}

void PaintSearch(QPainter& painter, double phase)
{
    const QPointF lens = OnCircle(phase, 3) - QPointF(3, 3);
    painter.drawEllipse(lens, 7, 7);
    painter.drawLine(lens + QPointF(5, 5), lens + QPointF(13, 13));
}

void PaintTransfer(QPainter& painter, double phase)
{
    constexpr int SheetSide = 16;
    LoadIcon(Icon::Server).paint(&painter, 0, 0, Side, Side);
    LoadIcon(Icon::Computer).paint(&painter, TransferExtraWidth, 0, Side, Side);
    const int x = Side + qRound(phase * (TransferExtraWidth - Side - SheetSide));
    const int y = qRound((Side - SheetSide) * (1 - std::sin(std::numbers::pi * phase)));
    LoadIcon(Icon::File).paint(&painter, x, y, SheetSide, SheetSide);
}

void PaintClock(QPainter& painter, double phase)
{
    painter.drawEllipse(Centre, 13, 13);
    painter.drawLine(Centre, OnCircle(phase, 10));
    painter.drawLine(Centre, OnCircle(1.0 / 3, 6));
}

} // namespace

BusyAnimation::BusyAnimation(Kind kind, QWidget* parent) : QWidget(parent), m_kind(kind)
{
    setFixedSize(kind == Kind::Transfer ? Side + TransferExtraWidth : Side, Side);
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, [this] {
        m_frame = (m_frame + 1) % FrameCount;
        update();
    });
    timer->start(FramePeriod);
}

void BusyAnimation::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(InkColour, 2.4, Qt::SolidLine, Qt::RoundCap));
    painter.setBrush(Qt::white);
    const double phase = static_cast<double>(m_frame) / FrameCount;
    switch (m_kind) {
    case Kind::Search:
        return PaintSearch(painter, phase);
    case Kind::Transfer:
        return PaintTransfer(painter, phase);
    case Kind::Clock:
        return PaintClock(painter, phase);
    default:
        return PaintWheel(painter, phase);
    }
}
