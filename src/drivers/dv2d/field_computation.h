#pragma once

#include "engine/thermal/thermo_view_settings.h"

/// A temperature that no pixel can have: one of its points has no value.
inline constexpr float NoTemperature = 10000;

/// Points with a temperature each, in rows from the top left: the corners of the image, and evenly spread between them.
struct PointMatrix {
    int columns = 0;
    int rows = 0;
    std::vector<float> values; ///< not a number: none

    bool IsComplete() const { return std::ssize(values) == std::int64_t{columns} * rows && columns > 0 && rows > 0; }
};

/// Fills the image, of `width` x `height` pixels, by bilinear interpolation. False when a pixel got no temperature.
bool InterpolateField(const PointMatrix& points, int width, int height, std::span<float> pixels);

struct IsolineRequest {
    int most = 0;
    float distance = 1; ///< between two lines, in degrees
};

/// The lines of equal temperature at the multiples of the distance, the lowest first. In pixels.
std::vector<IsoInfo> TraceIsolines(const PointMatrix& points, int width, int height, const IsolineRequest& request);

/// Turns the lines of an image as the settings say for the image itself.
void OrientIsolines(const ThermoViewSettings& image, std::vector<IsoInfo>& lines);
