#pragma once

#include "common/time/time_value.h"

#include <QRect>
#include <QString>

#include <memory>

class QPainter;

struct ThermalRenderOptions {
    bool pixelYAxis = false;
    bool offsetToAverage = false;
    bool fixedScale = false; ///< otherwise the limits follow the image
    float scaleLow = 0;
    float scaleHigh = 0;
    int palette = 0;
};

/// A copy of a camera's image, and the means to draw it. It belongs to the thread that made it.
class ThermalRenderer {
public:
    virtual ~ThermalRenderer() = default;

    /// In the camera's pixels.
    virtual QSize ImageSize() const = 0;
    /// When the camera last gave data; 0 before any.
    virtual TimeValue DataTime() const = 0;

    /// False when the camera has delivered no image yet.
    virtual bool Prepare(const ThermalRenderOptions& options) = 0;
    /// Draws the image with its scale and its overlay picture.
    virtual void Draw(QPainter& painter, const QRect& picture) = 0;
};

/// Unconnected, no device has an image. Any thread.
class ThermalRenderers {
public:
    virtual ~ThermalRenderers() = default;

    /// With the device's current image; null for a device that is no camera.
    virtual std::unique_ptr<ThermalRenderer> CreateRenderer(int /*device*/) { return nullptr; }
};
