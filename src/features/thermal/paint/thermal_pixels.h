#pragma once

#include "engine/thermal/thermo_view_settings.h"

#include <cstring>

/// Tenths of a degree. They have no sign up to the mark of invalid pixels. Above it are the temperatures below zero.
struct StoredTenths {
    std::uint16_t stored = 0;

    explicit operator float() const { return stored <= InvalidTenths ? stored : static_cast<std::int16_t>(stored); }
};

/// Calls `visit` with the temperature of each pixel of a converted frame, in order.
template <class Visit>
void VisitTemperatures(const ThermoViewSettings& settings, std::span<const std::byte> frame, Visit visit)
{
    const std::size_t count = settings.FrameSize() / static_cast<std::size_t>(std::max(settings.bytesPerPixel, 1));
    const auto all = [&]<class Stored>(Stored, float divisor) {
        const std::size_t available = std::min(count, frame.size() / sizeof(Stored));
        for (std::size_t pixel = 0; pixel < available; ++pixel) {
            Stored stored;
            std::memcpy(&stored, frame.data() + pixel * sizeof(Stored), sizeof(Stored));
            visit(static_cast<float>(stored) / divisor);
        }
    };
    constexpr float TenthsPerDegree = 10;
    if (settings.pixelFormat == PixelFormat::Celsius || settings.pixelFormat == PixelFormat::Kelvin)
        all(float{}, 1);
    else if (settings.bytesPerPixel == 2)
        all(StoredTenths{}, TenthsPerDegree);
    else
        all(std::uint32_t{}, TenthsPerDegree);
}
