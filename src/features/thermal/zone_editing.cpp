#include "features/thermal/zone_editing.h"

#include "common/numbers/number_scanner.h"
#include "engine/project/model/project.h"

#include <algorithm>

namespace {

bool IsColumn(ZoneField field)
{
    return field == ZoneField::X1 || field == ZoneField::X2;
}

auto CornerOf(ZoneField field)
{
    switch (field) {
    case ZoneField::X1:
        return &ZoneInfo::x1;
    case ZoneField::X2:
        return &ZoneInfo::x2;
    case ZoneField::Y1:
        return &ZoneInfo::y1;
    case ZoneField::Y2:
        return &ZoneInfo::y2;
    default:
        return &ZoneInfo::emissivity;
    }
}

ThermalAxis AxisOf(ZoneField field)
{
    return IsColumn(field) ? ThermalAxis::X : ThermalAxis::Y;
}

} // namespace

double ZoneFieldValue(const ThermoViewSettings& image, const ZoneInfo& zone, ZoneField field)
{
    const double stored = zone.*CornerOf(field);
    if (field == ZoneField::Emissivity)
        return stored;
    const double position = IsColumn(field) ? stored : image.height - 1 - stored;
    return image.imageFlags.Has(ThermalImageFlag::UserAxes) ? image.PixelToAxis(position, AxisOf(field)) : position;
}

void SetZoneField(const ThermoViewSettings& image, ZoneInfo& zone, ZoneField field, double typed)
{
    constexpr double LeastEmissivity = 0.01;
    float& stored = zone.*CornerOf(field);
    if (field == ZoneField::Emissivity) {
        stored = static_cast<float>(std::clamp(typed, LeastEmissivity, 1.0));
        return;
    }
    const int last = std::max((IsColumn(field) ? image.width : image.height) - 1, 0);
    const double position = std::clamp<double>(image.AxisToPixel(typed, AxisOf(field)), 0, last);
    stored = static_cast<float>(IsColumn(field) ? position : last - position);
    NormalizeZone(zone);
}

int InsertZones(ThermoViewSettings& image, int count, int position)
{
    constexpr int MostZones = 99;
    constexpr int SmallZone = 20;
    if (count < 1 || count > MostZones)
        return -1;
    const bool before = position >= 1 && position <= std::ssize(image.zones);
    const auto insert = [&](float left, float right) {
        ZoneInfo zone;
        zone.x1 = left;
        zone.x2 = right;
        zone.y2 = static_cast<float>(image.height - 1);
        const auto at = before ? image.zones.begin() + position - 1 : image.zones.end();
        return static_cast<int>(image.zones.insert(at, zone) - image.zones.begin());
    };
    const auto width = static_cast<float>(image.width);
    if (count == 1)
        return insert(std::max(width - SmallZone, 0.0f), width - 1);
    const float step = width / static_cast<float>(count);
    for (float left = 0; count > 0; --count) {
        const float right = std::min(left + step, width);
        insert(left, right);
        left = std::min(right + 1, width - 1);
    }
    return -1;
}

void NormalizeZone(ZoneInfo& zone)
{
    zone.linePoints.clear();
    if (zone.kind == ZoneKind::Line) {
        if (zone.x1 > zone.x2) {
            std::swap(zone.x1, zone.x2);
            std::swap(zone.y1, zone.y2);
        }
        return;
    }
    if (zone.x1 > zone.x2)
        std::swap(zone.x1, zone.x2);
    if (zone.y1 > zone.y2)
        std::swap(zone.y1, zone.y2);
}

void UpdateZoneAlarms(ThermoViewSettings& image, const CProject& project)
{
    for (ZoneInfo& zone : image.zones)
        zone.alarmActive = false;
    for (const Channel& channel : project.channels) {
        const QString& input = channel.settings.inputName;
        if (channel.run.deviceIndex != image.deviceIndex || !input.startsWith(u'Z'))
            continue;
        const int number = LeadingInt(QStringView(input).mid(1));
        if (number < 1 || number > std::ssize(image.zones))
            continue;
        ZoneInfo& zone = image.zones[static_cast<std::size_t>(number - 1)];
        for (std::size_t level = 0; level < channel.run.levels.size(); ++level) {
            if (!channel.run.levels[level].active)
                continue;
            zone.alarmActive = true;
            zone.alarmColor = channel.settings.levels[level].colour;
        }
    }
}
