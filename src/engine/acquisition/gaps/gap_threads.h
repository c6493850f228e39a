#pragma once

#include <thread>

/// The two threads of the gap filling: `AutoGapFilling` and `GapFilledAlarmThread`, which evaluates the alarms of
/// filled data. Each makes one pass a second. Started after the measurement thread; the destructor stops them.
class GapThreads {
public:
    void Start();
    /// Waits for the passes in progress.
    void Stop();

private:
    std::jthread m_analysis;
    std::jthread m_alarms;
};
