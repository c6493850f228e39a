#pragma once

#include <optional>

/// Finds out where a counter has started again from 0. Its rises tell how far it can come in one step.
class CounterWraps {
public:
    CounterWraps() = default;
    /// Of a counter that rises by so much in a step.
    explicit CounterWraps(double usualRise) : m_largestRise(usualRise) {}

    /// Takes in the next reading. When it lies behind a start from 0: the reading at which that came. That is the
    /// `maximum`, unless the counter would have had to run much faster than ever before; then it was reset at the last
    /// reading. A fall by less than a tenth is none. A `maximum` of 0 is not known.
    std::optional<double> Find(double lastReading, double reading, double maximum);

private:
    std::optional<double> m_largestRise;
};
