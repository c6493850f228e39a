#pragma once

// The samples that both sides draw, and how they are timed.

#include <QSize>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <optional>

inline constexpr int Channels = 20;
inline constexpr int Scans = 500'000;
inline constexpr double Start = 1.7e9;
inline constexpr double Interval = 0.01;
inline constexpr QSize PictureSize(1600, 900);
inline constexpr int SpikeScan = 333'333;
inline constexpr float SpikeValue = 99;

/// Slow waves between 5 and 90, each with noise.
inline float Sample(int scan, int channel)
{
    if (scan == SpikeScan && channel == 0)
        return SpikeValue;
    std::uint32_t hash = (static_cast<std::uint32_t>(scan) * Channels + channel) * 2654435761u;
    hash = (hash ^ hash >> 15) * 2246822519u;
    const double noise = (hash ^ hash >> 13) / 4294967296.0 * 2 - 1;
    return static_cast<float>(10 + 4 * channel + 2 * std::sin(scan / 20000.0 + channel) + noise);
}

template <typename Work>
double Milliseconds(Work work)
{
    const auto began = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - began).count();
}

template <typename Work>
double BestMilliseconds(Work work)
{
    constexpr int Repeats = 7;
    double best = HUGE_VAL;
    for (int repeat = 0; repeat < Repeats; ++repeat)
        best = std::min(best, Milliseconds(work));
    return best;
}

struct Cost {
    double milliseconds = 0;
    double megabytes = 0; ///< the peak of the whole process
};

/// Starts counting the peak of the resident memory anew.
void ResetPeakMemory();
double PeakMegabytes();

/// Loads the samples from memory and draws them. None when the library is not installed.
std::optional<Cost> MeasureCustomPlot();
