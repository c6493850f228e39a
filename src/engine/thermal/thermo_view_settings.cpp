#include "engine/thermal/thermo_view_settings.h"

#include "common/numbers/numeric.h"

#include <algorithm>

namespace {

/// More than any camera has, and few enough that no size overflows.
constexpr int MaxImageSide = 0xFFFF;
constexpr std::int64_t MaxImageBytes = std::int64_t{1} << 29;

template <class Condition>
int CountZones(const std::vector<ZoneInfo>& zones, Condition condition)
{
    return static_cast<int>(std::ranges::count_if(zones, condition));
}

} // namespace

void ZoneInfo::SetRect(float left, float top, float right, float bottom)
{
    x1 = left;
    y1 = top;
    x2 = right;
    y2 = bottom;
}

std::size_t ThermoViewSettings::FrameSize() const
{
    const bool isUsable = width > 0 && height > 0 && width <= MaxImageSide && height <= MaxImageSide &&
                          (bytesPerPixel == 2 || bytesPerPixel == 4);
    const std::int64_t size = isUsable ? std::int64_t{width} * height * bytesPerPixel : 0;
    return size <= MaxImageBytes ? static_cast<std::size_t>(size) : 0;
}

bool ThermoViewSettings::IsTurned() const
{
    return imageFlags.HasAny({ThermalImageFlag::RotateLeft, ThermalImageFlag::RotateRight});
}

void ThermoViewSettings::SetImageSize(int sensorColumns, int sensorRows)
{
    width = sensorWidth = sensorColumns;
    height = sensorHeight = sensorRows;
    if (IsTurned())
        std::swap(width, height);
}

void ThermoViewSettings::SetTemperatureUnit(int code)
{
    temperatureUnit = code == 1 ? QStringLiteral("°F") : code == 2 ? QStringLiteral("K") : QStringLiteral("°C");
}

int ThermoViewSettings::CountMeasuringZones() const
{
    return CountZones(zones, [](const ZoneInfo& zone) { return zone.computation != ZoneComputation::Ignore; });
}

int ThermoViewSettings::CountIgnoreZones() const
{
    return CountZones(zones, [](const ZoneInfo& zone) { return zone.computation == ZoneComputation::Ignore; });
}

int ThermoViewSettings::CountLineZones() const
{
    return CountZones(zones, [](const ZoneInfo& zone) { return zone.kind == ZoneKind::Line; });
}

bool ThermoViewSettings::IsMeasuringZone(int index) const
{
    return index >= 0 && index < static_cast<int>(zones.size()) && zones[index].computation != ZoneComputation::Ignore;
}

namespace {

bool HasUserAxes(const ThermoViewSettings& settings)
{
    return settings.imageFlags.Has(ThermalImageFlag::UserAxes) && settings.xAxisFirst != settings.xAxisLast;
}

struct AxisRange {
    double first;
    double last;
    int pixels;
};

AxisRange RangeOf(const ThermoViewSettings& settings, ThermalAxis axis)
{
    if (axis == ThermalAxis::X)
        return {settings.xAxisFirst, settings.xAxisLast, settings.width};
    return {settings.yAxisFirst, settings.yAxisLast, settings.height};
}

} // namespace

double ThermoViewSettings::PixelToAxis(double position, ThermalAxis axis) const
{
    const AxisRange range = RangeOf(*this, axis);
    if (!HasUserAxes(*this) || range.pixels <= 0)
        return IntegerPart(position);
    return (position + 1) / range.pixels * (range.last - range.first) + range.first;
}

double ThermoViewSettings::AxisToPixel(double value, ThermalAxis axis) const
{
    const AxisRange range = RangeOf(*this, axis);
    if (!HasUserAxes(*this) || range.first == range.last)
        return value;
    return (value - range.first) / (range.last - range.first) * range.pixels - 1;
}

int FramesPerTenSeconds(double interval)
{
    constexpr double Most = 20;
    return interval > 0 ? TruncateToInt(std::clamp(10 / interval, 1.0, Most)) : static_cast<int>(Most);
}
