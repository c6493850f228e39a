#pragma once

#include <optional>

/// When a counter has started again from 0: the reading at which it did so. That is its maximum if it was near that,
/// and else the last reading, as after a reset. A fall by less than a tenth is none. A `maximum` of 0 is not known.
std::optional<double> FindCounterWrap(double lastReading, double reading, double maximum);
