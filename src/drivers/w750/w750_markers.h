#pragma once

#include "drivers/w750/w750_settings.h"

#include <span>

/// A marker of a controller and the value that it gets.
struct QORNMarker {
    int number = 0; ///< From 0; M1 has 0.
    float value = 0;
};

/// Writes output markers, those with consecutive numbers together. Stops at the first failure. The device has to be
/// open, as for w750_transport.h.
bool WriteOutputMarkers(int index, const W750DeviceInfo& settings, std::span<const QORNMarker> markers);
