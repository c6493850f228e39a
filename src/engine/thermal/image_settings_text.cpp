// The zones and the options of an image as lines of text, which each camera keeps among its settings.

#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "engine/thermal/thermo_view_settings.h"

#include <algorithm>

namespace {

constexpr QByteArrayView OptionsKey = "#GLOBAL:";
constexpr QByteArrayView OverlayKey = "#TCOL:";
constexpr QByteArrayView UnitKey = "#T-UNIT:";
constexpr QByteArrayView ZonesKey = "#Zones:";
constexpr QByteArrayView AxesKey = "#SCALING:";

QByteArray KeyLine(QByteArrayView key)
{
    return key.toByteArray() + '\n';
}

/// A line break would shift all that follows.
QByteArray TextLine(QString text)
{
    return ToStoredText(text.replace('\r', ' ').replace('\n', ' ')) + '\n';
}

QByteArray FormatZone(const ZoneInfo& zone)
{
    return FormatBytes("%f,%f,%f,%f,%d,%d,%d,%d,%d,%f,0,0,0,0,0,0,0,0\n", zone.x1, zone.y1, zone.x2, zone.y2,
                       zone.computation, zone.extremeMode, zone.extremeCount, zone.extremePercent, zone.kind,
                       zone.emissivity);
}

void ReadZone(QByteArrayView line, ZoneInfo& zone)
{
    ScanNumbers(line, zone.x1, zone.y1, zone.x2, zone.y2, zone.computation, zone.extremeMode, zone.extremeCount,
                zone.extremePercent, zone.kind, zone.emissivity);
    if (zone.emissivity == 0)
        zone.emissivity = 1;
}

/// Whether the cursor stands on a line that holds nothing but the key.
bool IsAtKeyLine(const TextCursor& cursor, QByteArrayView key)
{
    return cursor.ScanToken() == key && cursor.Rest().size() > key.size();
}

} // namespace

QByteArray ThermoViewSettings::FormatSettingsText() const
{
    QByteArray text = KeyLine(OptionsKey);
    text += FormatBytes("%d,%d,%d,%d,0,0,0,0,0\n", static_cast<int>(zones.size()), imageFlags.Raw(), transparencyColor,
                        invalidPixelColor);
    text += KeyLine(OverlayKey) + TextLine(overlayImagePath);
    text += KeyLine(UnitKey) + TextLine(temperatureUnit);
    text += KeyLine(ZonesKey);
    for (const ZoneInfo& zone : zones)
        text += FormatZone(zone);
    text += KeyLine(AxesKey);
    text += FormatBytes("%g,%g,%g,%g,%d,%d,0,0,0,0,0,0,0,0,0,0,0,0,0,0\n", xAxisFirst, xAxisLast, yAxisFirst, yAxisLast,
                        xDivisions, yDivisions);
    return text;
}

void ThermoViewSettings::ParseSettingsText(TextCursor& cursor, int zoneCount)
{
    zones.clear();
    if (cursor.StartsWith(OptionsKey)) {
        cursor.SkipLine();
        auto flags = imageFlags.Raw();
        ScanNumbers(cursor.TakeLine(), zoneCount, flags, transparencyColor, invalidPixelColor);
        imageFlags = Flags<ThermalImageFlag>::FromRaw(flags);
        if (IsAtKeyLine(cursor, OverlayKey)) {
            cursor.SkipLine();
            overlayImagePath = cursor.TakeText();
        }
        if (cursor.StartsWith(UnitKey)) {
            cursor.SkipLine();
            temperatureUnit = cursor.TakeText();
        }
        cursor.SkipLine();
    }

    ZoneInfo zone; // A field that a line lacks is that of the line before.
    for (int index = 0; index < zoneCount && !cursor.AtEnd(); ++index) {
        ReadZone(cursor.TakeLine(), zone);
        zones.push_back(zone);
        if (cursor.Peek() == '\r')
            cursor.SkipLine();
    }

    if (IsAtKeyLine(cursor, AxesKey)) {
        cursor.SkipLine();
        ScanNumbers(cursor.TakeLine(), xAxisFirst, xAxisLast, yAxisFirst, yAxisLast, xDivisions, yDivisions);
        xDivisions = std::clamp(xDivisions, LeastDivisions, MostDivisions);
        yDivisions = std::clamp(yDivisions, LeastDivisions, MostDivisions);
    }
}
