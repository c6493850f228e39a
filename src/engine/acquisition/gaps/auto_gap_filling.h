#pragma once

#include <stop_token>

/// Once a day looks through the recent data of the running projects, and asks each device for the time in which its
/// channels were recorded without a value. One thread at a time.
class AutoGapFilling {
public:
    /// The first analysis is that of the next day.
    AutoGapFilling();

    /// True when it was time for the analysis.
    bool RunPass(const std::stop_token& stop = {});

private:
    int m_lastAnalysisDay;
};
