#pragma once

#include "common/geometry/rect.h"

#include <QImage>
#include <QLine>
#include <QPainter>

#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

/// The pixels of an image on which curves are drawn piece by piece. It knows the layer that each one shows, so that a
/// higher curve stays above the lower, whichever piece comes last.
class CurvePixels {
public:
    /// For all images of that size.
    explicit CurvePixels(QSize size);

    QSize Size() const { return m_size; }
    /// Has the system give all its memory now, in place of bit by bit while curves are drawn. Any thread.
    void FetchMemory();
    /// For another picture. New memory would take longer.
    void Clear();

    /// Whether it can draw what the painter would.
    static bool Suits(const QPainter& painter);

    /// The painter's image and clip are those to draw on, until the next call.
    void SetPainter(const QPainter& painter);

    // As QPainter draws them. Layers count from 1.
    void DrawLines(std::span<const QLine> lines, const QPen& pen, int layer);
    void DrawPoints(std::span<const QPoint> points, const QColor& color, int layer);
    /// What broad and broken pens have drawn appears only now.
    void Flush();

    /// Whatever comes later lies below the symbols that such an image has at that place.
    void Raise(const QImage& symbols, QPoint place);
    /// After the picture was moved to the left.
    void Scroll(int pixels);

private:
    /// What a broad or broken pen draws on an image of its own, in numbers for colours.
    struct Stroke {
        int layer = 0;
        QRgb color = 0;
    };

    std::size_t IndexOf(int x, int y) const { return static_cast<std::size_t>(y) * m_size.width() + x; }
    void Set(std::size_t pixel, int layer, QRgb color)
    {
        if (m_layers[pixel] > layer)
            return;
        m_layers[pixel] = layer;
        m_pixels[pixel] = color;
    }
    void DrawLine(QPoint from, QPoint to, int layer, QRgb color);
    void DrawRow(int y, int left, int right, int layer, QRgb color);
    void DrawColumn(int x, int top, int bottom, int layer, QRgb color);
    void DrawStrokes(std::span<const QLine> lines, const QPen& pen, int layer);

    const QSize m_size;
    const std::unique_ptr<int[], decltype(&std::free)> m_layers; ///< by pixel
    QRgb* m_pixels = nullptr;
    Rect m_clip;

    QImage m_strokeImage;
    QPainter m_strokePainter;
    std::vector<Stroke> m_strokes;
    Rect m_strokeBounds;
};
