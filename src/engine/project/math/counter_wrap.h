#pragma once

#include <optional>

/// Finds out where a counter has started again from 0. Its rises tell how far it can come in a time.
class CounterWraps {
public:
    void Learn(double rise, double seconds);

    /// Takes in the next reading, so many seconds after the last one; 0 for an unknown time. When it lies behind a
    /// start from 0: the reading at which that came. That is the `maximum`, unless all speaks for a reset at the last
    /// reading: the counter now shows little, at most a hundredth of its range or what it has ever counted in a step,
    /// and would have had to run thirty times as fast to come past its maximum. A fall by less than a tenth is none. A
    /// `maximum` of 0 is not known.
    std::optional<double> Find(double lastReading, double reading, double maximum, double seconds);

private:
    double Expected(double seconds) const;

    double m_largestSurprise = 0; ///< how far a rise went beyond the expected one
    double m_counted = 0;
    double m_seconds = 0;
};
