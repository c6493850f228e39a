#pragma once

#include "common/geometry/rect.h"
#include "engine/thermal/thermo_view_settings.h"
#include "features/thermal/paint/color_range.h"
#include "features/thermal/paint/overlay_commands.h"
#include "features/thermal/paint/thermal_palette.h"
#include "toolkit/paint/di_bitmap.h"

#include <QImage>
#include <QLine>

class QPainter;
class XCross;

enum class ThermalOutput {
    Screen,
    Page, ///< in pixels of `ThermoImageRenderer::PageDotsPerInch`
    PictureFile
};

/// Draws a thermal image with its colour scale, axes, isotherms and zones; of a line sensor, the curve of its
/// temperatures. It belongs to the thread that made it.
class ThermoImageRenderer {
public:
    static constexpr int PageDotsPerInch = 200;
    static constexpr int RangeBarWidth = 14; ///< left free for the window's scroll bars

    /// After every change of `record` from outside.
    void Init();
    void Draw(QPainter& painter, const Rect& area, ThermalOutput output = ThermalOutput::Screen);

    /// The room that the image takes at its zoom.
    QSize RequiredSize() const;

    // Between pixels of the image and those of the last drawing. A zone of a line sensor spans the plot.
    Rect ZoneScreenRect(const ZoneInfo& zone) const;
    QLine ZoneScreenLine(const ZoneInfo& zone) const;
    /// Within the image.
    void ScreenRectToZone(const Rect& rect, ZoneInfo& zone) const;
    std::optional<Point> PixelAt(QPoint point) const;

    ThermoViewSettings record;
    ThermalFrame frame; ///< what is drawn; unless `frozen`, the newest image of the record's camera
    bool frozen = false;
    std::optional<OverlayCommands> overlayTexts;
    float zoom = 1;       ///< of an image that is not fitted to its area
    float upperShift = 0; ///< taken off the upper limit of the colour scale
    float lowerShift = 0; ///< and off the lower one

    // Where the last drawing has put things.
    Rect imageRect;
    Rect scaleRect; ///< colour scale and value axes
    bool showsAlarmFrames = false;

private:
    struct Limits {
        float low = 0;
        float high = 1;
    };

    void TakeFrame();
    Limits ColorLimits() const;
    void SetUpChart(XCross& chart, const Rect& area, ThermalOutput output) const;
    void SetUpScales(XCross& chart, const Limits& limits) const;
    void DrawImage(QPainter& painter, XCross& chart, const Limits& limits, ThermalOutput output);
    void DrawSensorLine(QPainter& painter, XCross& chart);
    void DrawAxes(QPainter& painter, XCross& chart) const;
    void DrawColorBar(QPainter& painter, const XCross& chart, ThermalOutput output) const;
    void FillPixels(const Limits& limits);
    void DrawOverlayImage(QPainter& painter);
    void DrawIsotherms(QPainter& painter, ThermalOutput output) const;
    void DrawAlarmFrames(QPainter& painter);
    void DrawZones(QPainter& painter) const;
    void DrawOverlayTexts(QPainter& painter, const Rect& area) const;
    bool HasPixelYAxis() const;
    bool IsFitted(ThermalOutput output) const;

    ColorRange m_range;
    CDIBitmap m_overlay;
    QImage m_image;
    std::uint64_t m_frameNumber = 0;
    int m_axesWidth = 0;
};
