#pragma once

#include <source_location>

// Checks that a function runs on the thread that its header names. A breach writes one line to the program log, the
// first time at each place, and the program goes on.

/// While this environment variable is set a breach ends the process. The tests set it, also for the programs they
/// start.
inline constexpr char FatalThreadRulesVariable[] = "ZELK_FATAL_THREAD_RULES";

void AssertGuiThread(std::source_location where = std::source_location::current());

/// While no measurement thread runs, any thread may do its work.
void AssertMeasurementThread(std::source_location where = std::source_location::current());

bool IsMeasurementThread();

/// Makes the calling thread the measurement thread for as long as it lives.
class MeasurementThreadMark {
public:
    MeasurementThreadMark();
    ~MeasurementThreadMark();
    MeasurementThreadMark(const MeasurementThreadMark&) = delete;
    MeasurementThreadMark& operator=(const MeasurementThreadMark&) = delete;
};
