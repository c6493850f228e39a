#pragma once

#include "support/test_clock.h"

/// The test's clock, an hour ahead until summer time ends.
class SummerClock : public platform::ClockSource {
public:
    static constexpr TimeValue End = 1'729'994'400 + RuntimeZoneOffset; // 27.10.2024, 2:00 in standard time

    explicit SummerClock(TestClock& clock) : m_clock(clock) { platform::SetClockSource(this); }
    ~SummerClock() override { platform::SetClockSource(&m_clock); }

    std::int64_t UtcMilliseconds() override { return m_clock.UtcMilliseconds(); }
    int ZoneOffsetSeconds(std::int64_t utcSeconds) override { return utcSeconds + RuntimeZoneOffset < End ? 3600 : 0; }
    double MonotonicSeconds() override { return m_clock.MonotonicSeconds(); }
    void Sleep(int milliseconds) override { m_clock.Sleep(milliseconds); }

private:
    TestClock& m_clock;
};
