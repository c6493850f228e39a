#pragma once

#include "toolkit/paint/qt_geometry.h"

#include <QImage>
#include <QPaintEngine>
#include <QPainter>

#include <string>
#include <vector>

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

/// A device that keeps the texts written on it and counts the calls that draw lines.
class Recorder : public QPaintDevice, public QPaintEngine {
public:
    Recorder() : QPaintEngine(AllFeatures) {}

    std::vector<std::string> texts;
    int lineCalls = 0;

    QPaintEngine* paintEngine() const override { return const_cast<Recorder*>(this); }
    int metric(PaintDeviceMetric which) const override
    {
        return which == PdmDevicePixelRatioScaled ? devicePixelRatioFScale() : which == PdmDevicePixelRatio ? 1 : 96;
    }
    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    Type type() const override { return User; }
    void updateState(const QPaintEngineState&) override {}
    void drawPixmap(const QRectF&, const QPixmap&, const QRectF&) override {}
    void drawPath(const QPainterPath&) override {}
    void drawPolygon(const QPointF*, int, PolygonDrawMode) override {}
    void drawLines(const QLine*, int) override { ++lineCalls; }
    void drawTextItem(const QPointF&, const QTextItem& item) override { texts.push_back(item.text().toStdString()); }
};

inline constexpr Color Red = Rgb(255, 0, 0);
inline constexpr Color Green = Rgb(0, 255, 0);
