#include "toolkit/controls/bmp_static.h"

#include <QPainter>

CBmpStatic::CBmpStatic(const QPixmap& bitmap, const QString& text, QWidget* parent)
    : QWidget(parent), m_bitmap(bitmap), m_text(text)
{
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

void CBmpStatic::SetBitmap(const QPixmap& bitmap)
{
    m_bitmap = bitmap;
    updateGeometry();
    update();
}

void CBmpStatic::SetText(const QString& text)
{
    m_text = text;
    updateGeometry();
    update();
}

QSize CBmpStatic::sizeHint() const
{
    return BitmapSize() + QSize(fontMetrics().horizontalAdvance(m_text) + 1, 0);
}

void CBmpStatic::paintEvent(QPaintEvent* /*event*/)
{
    QPainter painter(this);
    painter.drawPixmap(0, 0, m_bitmap);
    const QRect textRect = rect().adjusted(BitmapSize().width(), 0, 0, 0);
    painter.drawText(textRect, Qt::AlignVCenter | Qt::TextSingleLine,
                     fontMetrics().elidedText(m_text, Qt::ElideRight, textRect.width()));
}
