#include "toolkit/paint/text_drawing.h"

#include "toolkit/paint/primitives.h"

#include <QGuiApplication>
#include <QScreen>

#include <algorithm>

CharCell GetCharCellSize(const QPainter& painter)
{
    return GetCharCellSize(painter, painter.font());
}

CharCell GetCharCellSize(const QPainter& painter, const QFont& font)
{
    const QFontMetrics metrics(font, painter.device());
    return {metrics.horizontalAdvance(u'0') + 1, std::max(metrics.height(), 1)};
}

int GetTextHeight(const QPainter& painter)
{
    return painter.fontMetrics().height();
}

int GetTextWidth(const QPainter& painter, const QString& text)
{
    return painter.fontMetrics().horizontalAdvance(text);
}

QSize GetTextExtentSize(const QPainter& painter, const QString& text)
{
    return {GetTextWidth(painter, text), GetTextHeight(painter)};
}

void TextOutString(QPainter& painter, int x, int y, const QString& text)
{
    painter.drawText(x, y + painter.fontMetrics().ascent(), text);
}

void TextOutResourceText(QPainter& painter, int x, int y, Text text)
{
    TextOutString(painter, x, y, LoadResourceText(text));
}

void TextOutCentered(QPainter& painter, int centerX, int y, const QString& text)
{
    TextOutString(painter, centerX - GetTextWidth(painter, text) / 2, y, text);
}

void TextOutRightAligned(QPainter& painter, int right, int y, const QString& text)
{
    TextOutString(painter, right - GetTextWidth(painter, text), y, text);
}

void TextOutRotated(QPainter& painter, int x, int y, double degrees, const QString& text)
{
    const PainterState state(painter);
    painter.translate(x, y);
    painter.rotate(-degrees);
    TextOutString(painter, 0, 0, text);
}

void TextOutClipped(QPainter& painter, const Rect& rect, const QString& text, Qt::Alignment alignment)
{
    painter.drawText(rect.ToQRect(), alignment.toInt() | Qt::TextSingleLine, text);
}

int GetDecimalAlignedX(const QPainter& painter, int x, const QString& text, QChar character)
{
    return x - GetTextWidth(painter, text.left(text.indexOf(character)));
}

int TextOutDecimalAligned(QPainter& painter, int x, int y, const QString& text)
{
    const int start = GetDecimalAlignedX(painter, x, text);
    TextOutString(painter, start, y, text);
    return start;
}

QSize GetScreenResolution()
{
    const QScreen* screen = QGuiApplication::primaryScreen();
    return screen ? screen->size() : QSize();
}
