#pragma once

// What users change of the measuring zones of a thermal image.

#include "engine/thermal/thermo_view_settings.h"

class CProject;

/// The numbers of a zone that users can type. Rows count from the bottom of the image, and positions follow the
/// user's axes if there are any.
enum class ZoneField {
    Emissivity,
    X1,
    X2,
    Y1,
    Y2
};

double ZoneFieldValue(const ThermoViewSettings& image, const ZoneInfo& zone, ZoneField field);
/// Keeps the number within the image and the zone's ends in order.
void SetZoneField(const ThermoViewSettings& image, ZoneInfo& zone, ZoneField field, double typed);

/// One zone in the upper right corner, or several that share the image as stripes. Each comes before the zone at
/// `position`, counted from 1, or else last. Returns the index of the only one, or -1.
int InsertZones(ThermoViewSettings& image, int count, int position);

/// Puts the ends in order after a change, and has the pixels of a line found anew.
void NormalizeZone(ZoneInfo& zone);

/// Marks the zones whose channels are in alarm, each in the colour of its highest active level.
void UpdateZoneAlarms(ThermoViewSettings& image, const CProject& project);
