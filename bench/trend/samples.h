#pragma once

// The samples that both sides draw, and how they are timed.

#include <QSize>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <functional>
#include <vector>

inline constexpr int Channels = 20;
inline constexpr int Scans = 500'000;
inline constexpr double Start = 1.7e9;
inline constexpr double Interval = 0.01;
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

inline double Median(std::vector<double> times)
{
    std::ranges::nth_element(times, times.begin() + times.size() / 2);
    return times[times.size() / 2];
}

/// Loads the samples from memory and draws them, each time it is called. Empty when the library is not installed.
std::function<void(QSize)> MakeCustomPlot();
