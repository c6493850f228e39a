#pragma once

#include "common/time/time_value.h"

#include <cstddef>
#include <vector>

/// Two scan times that differ by less are the same: clock values near 2e9 carry rounding errors of some 1e-7 s.
inline constexpr double ScanTimeTolerance = 1e-5;

/// The valid values of the last so many seconds, oldest first, with their sum and extremes.
class SampleWindow {
public:
    struct Sample {
        TimeValue time = 0;
        float value = 0;
    };

    struct Extremes {
        float smallest = 0;
        float largest = 0;
    };

    SampleWindow() = default;
    /// The window is at least one scan long.
    SampleWindow(double seconds, double scanInterval);

    /// Takes the memory for a window full of scans now, and not with the first sample.
    void Reserve();
    void Clear();

    /// A sample that is exactly one window old is dropped too, unless `keepEdge`. A time before the newest sample
    /// means that the clock was put back, and drops all.
    void DropOld(TimeValue now, bool keepEdge = false);
    /// Ignores a value that no float can hold.
    void Add(TimeValue time, double value);

    double Seconds() const { return m_seconds; }
    std::size_t Count() const { return m_count; }
    double Sum() const { return m_sum + m_sumError; }

    // These need a sample.
    const Sample& Oldest() const { return At(0); }
    const Sample& Newest() const { return At(m_count - 1); }
    Extremes FindExtremes();

private:
    std::size_t Place(std::size_t age) const;
    const Sample& At(std::size_t age) const { return m_ring[Place(age)]; }
    void Grow(std::size_t size);
    void AddToSum(double value);

    double m_seconds = 0;
    std::size_t m_expectedSize = 2;
    std::vector<Sample> m_ring;
    std::size_t m_first = 0;
    std::size_t m_count = 0;
    double m_sum = 0;
    double m_sumError = 0; ///< what rounding took from the sum, so that it does not drift over months
    Extremes m_extremes;
    bool m_extremesKnown = false;
};
