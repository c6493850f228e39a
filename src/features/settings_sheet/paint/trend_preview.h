#pragma once

class QPainter;
class QSize;
struct DisplaySettings;

/// A small sample of a trend in these colours: background, axes, grid, a curve and both cursors.
void PaintTrendPreview(QPainter& painter, const QSize& size, const DisplaySettings& look);
