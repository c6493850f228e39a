#pragma once

#include "toolkit/paint/qt_geometry.h"

#include <QImage>
#include <QPainter>

/// A black image with a painter on it.
struct Canvas {
    QImage image;
    QPainter painter;

    Canvas(int width, int height) : image(width, height, QImage::Format_RGB32)
    {
        image.fill(Qt::black);
        painter.begin(&image);
    }

    Color At(int x, int y) const { return ToColor(image.pixelColor(x, y)); }

    int Count(const Rect& area, Color color) const
    {
        int count = 0;
        for (int y = area.top; y < area.bottom; ++y) {
            for (int x = area.left; x < area.right; ++x)
                count += At(x, y) == color;
        }
        return count;
    }
};

inline constexpr Color Red = Rgb(255, 0, 0);
inline constexpr Color Green = Rgb(0, 255, 0);
