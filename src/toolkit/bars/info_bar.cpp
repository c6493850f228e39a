#include "toolkit/bars/info_bar.h"

#include "toolkit/paint/fonts.h"
#include "toolkit/style/control_colours.h"

#include <QApplication>
#include <QPainter>

namespace {

constexpr int SideBorder = 4;

} // namespace

CInfoBar::CInfoBar(QWidget* parent) : QLabel("default", parent)
{
    setTextFormat(Qt::PlainText);
    setWordWrap(true);
    setIndent(0);
    setContentsMargins(SideBorder, 0, SideBorder, 0);
    setAutoFillBackground(true);
    SetBkColor(ShadowColour);
    SetTextColor(Qt::white);
    SetFont(QApplication::font().family());
}

void CInfoBar::SetBkColor(const QColor& color)
{
    SetColor(QPalette::Window, color);
}

void CInfoBar::SetTextColor(const QColor& color)
{
    SetColor(QPalette::WindowText, color);
}

bool CInfoBar::SetBitmap(const QPixmap& bitmap)
{
    m_bitmap = bitmap;
    update();
    return !bitmap.isNull();
}

void CInfoBar::SetFont(const QString& faceName)
{
    setFont(MakeFont(faceName, 2 * QFontMetrics(QApplication::font()).height()));
}

void CInfoBar::SetColor(QPalette::ColorRole role, const QColor& color)
{
    QPalette colors = palette();
    colors.setColor(role, color);
    setPalette(colors);
}

void CInfoBar::paintEvent(QPaintEvent* event)
{
    QLabel::paintEvent(event);
    QPainter painter(this);
    style()->drawItemPixmap(&painter, contentsRect(), Qt::AlignRight | Qt::AlignVCenter, m_bitmap);
}
