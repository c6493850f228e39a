#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

#include <array>

enum class PyrometerType : int {
    Standard = 0,
    TwoColour = 1, ///< DSR and DGR.
};

struct PyroSpotSettings : DriverData {
    static constexpr std::array ResponseTimes{"Off", "10ms", "20ms", "50ms", "100ms", "200ms", "500ms",
                                              "1s",  "2s",   "5s",   "10s",  "20s",   "50s",   "100s"};
    static constexpr double LeastEmissivity = 0.05;
    static constexpr double LargestEmissivity = 1;
    static constexpr double LeastSootFactor = 0.5;
    static constexpr double LargestSootFactor = 2.5;

    PyrometerType type = PyrometerType::Standard;
    float emissivity = 1;
    int responseTime = 6; ///< A position in `ResponseTimes`.
    float sootFactor = 1; ///< Of a two-colour pyrometer.

    int ChannelCount() const;

    /// Values out of range leave the defaults.
    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
