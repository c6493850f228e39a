#pragma once

// Text in the painter's font and pen colour. A position is the text's upper left corner, and '&' is drawn as it is.

#include "common/geometry/rect.h"
#include "common/text.h"

#include <QPainter>

/// The measures from which views size their cells and lines.
struct CharCell {
    int width = 1; ///< of "0", plus 1
    int height = 1;
};

CharCell GetCharCellSize(const QPainter& painter);
/// Of another font on the painter's device.
CharCell GetCharCellSize(const QPainter& painter, const QFont& font);
int GetTextHeight(const QPainter& painter);
int GetTextWidth(const QPainter& painter, const QString& text);
QSize GetTextExtentSize(const QPainter& painter, const QString& text);

void TextOutString(QPainter& painter, int x, int y, const QString& text);
void TextOutResourceText(QPainter& painter, int x, int y, Text text);
void TextOutCentered(QPainter& painter, int centerX, int y, const QString& text);
void TextOutRightAligned(QPainter& painter, int right, int y, const QString& text);
/// Turned counter-clockwise about its own upper left corner: 90 degrees read upwards, 270 downwards.
void TextOutRotated(QPainter& painter, int x, int y, double degrees, const QString& text);
/// One line, cut at the edges of the rectangle.
void TextOutClipped(QPainter& painter, const Rect& rect, const QString& text, Qt::Alignment alignment = Qt::AlignLeft);

/// Where the text must start for its first `character`, or else its end, to stand at x.
int GetDecimalAlignedX(const QPainter& painter, int x, const QString& text, QChar character = u'.');
/// Lines up the decimal points of a column at x. Gives the x at which the text starts.
int TextOutDecimalAligned(QPainter& painter, int x, int y, const QString& text);

/// Of the primary screen, in pixels.
QSize GetScreenResolution();
