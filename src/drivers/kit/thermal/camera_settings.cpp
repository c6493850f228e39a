#include "drivers/kit/thermal/camera_settings.h"

CameraSettings::CameraSettings()
{
    image.frameBuffer = std::make_shared<FrameBuffer>();
}

CameraSettings::CameraSettings(const CameraSettings& other) : ThermalDriverSettings(other), image(other.image)
{
    image.frameBuffer = std::make_shared<FrameBuffer>();
}

CameraSettings& CameraSettings::operator=(const CameraSettings& other)
{
    const std::shared_ptr<FrameBuffer> own = image.frameBuffer;
    image = other.image;
    image.frameBuffer = own;
    return *this;
}

void CameraSettings::DescribeRecording(ThermoViewSettings& target) const
{
    CopyImageOptions(image, target);
}

namespace {

void CoverImage(const ThermoViewSettings& image, ZoneInfo& zone)
{
    zone.SetRect(0, 0, static_cast<float>(image.width - 1), static_cast<float>(image.height - 1));
}

} // namespace

void AddWholeImageZone(ThermoViewSettings& image)
{
    CoverImage(image, image.zones.emplace_back());
}

void ResizeImage(ThermoViewSettings& image, int sensorColumns, int sensorRows)
{
    const auto right = static_cast<float>(image.width - 1);
    const auto bottom = static_cast<float>(image.height - 1);
    image.SetImageSize(sensorColumns, sensorRows);
    for (ZoneInfo& zone : image.zones) {
        if (zone.kind == ZoneKind::Rectangle && zone.x1 == 0 && zone.y1 == 0 && zone.x2 == right && zone.y2 == bottom)
            CoverImage(image, zone);
    }
}

void CopyImageLayout(const ThermoViewSettings& source, ThermoViewSettings& target)
{
    constexpr Flags<ThermalDisplayFlag> Scaling = {ThermalDisplayFlag::HideColorBar, ThermalDisplayFlag::ScaleGiven,
                                                   ThermalDisplayFlag::AutomaticScaling};
    static_cast<ThermalCalibration&>(target) = source;
    target.calibrationKind = source.calibrationKind;
    target.bytesPerPixel = source.bytesPerPixel;
    target.pixelFormat = source.pixelFormat;
    target.hasRows = source.hasRows;
    ResizeImage(target, source.sensorWidth, source.sensorHeight);
    target.scaleMin = source.scaleMin;
    target.scaleMax = source.scaleMax;
    target.displayFlags.Clear(Scaling);
    target.displayFlags.Set(source.displayFlags & Scaling);
    target.frameInterval = source.frameInterval;
}

void CopyImageOptions(const ThermoViewSettings& source, ThermoViewSettings& target)
{
    target.imageFlags = source.imageFlags;
    target.overlayImagePath = source.overlayImagePath;
    target.transparencyColor = source.transparencyColor;
    target.invalidPixelColor = source.invalidPixelColor;
    target.temperatureUnit = source.temperatureUnit;
    target.zones = source.zones;
    target.xAxisFirst = source.xAxisFirst;
    target.xAxisLast = source.xAxisLast;
    target.yAxisFirst = source.yAxisFirst;
    target.yAxisLast = source.yAxisLast;
    target.xDivisions = source.xDivisions;
    target.yDivisions = source.yDivisions;
}
