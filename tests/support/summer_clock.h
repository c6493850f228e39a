#pragma once

#include "support/test_clock.h"

/// The test's clock as it goes in London: an hour ahead in the summer of 2024. `TestClock::Set` takes standard time.
class SummerClock : public platform::ClockSource {
public:
    // In standard time.
    static constexpr TimeValue Start = 1'711'846'800 + RuntimeZoneOffset; // 31.3.2024, 1:00
    static constexpr TimeValue End = 1'729'990'800 + RuntimeZoneOffset;   // 27.10.2024, 1:00

    explicit SummerClock(TestClock& clock) : m_clock(clock) { platform::SetClockSource(this); }
    ~SummerClock() override { platform::SetClockSource(&m_clock); }

    std::int64_t UtcMilliseconds() override { return m_clock.UtcMilliseconds(); }
    int ZoneOffsetSeconds(std::int64_t utcSeconds) override
    {
        const TimeValue standard = utcSeconds + RuntimeZoneOffset;
        return standard >= Start && standard < End ? 3600 : 0;
    }
    double MonotonicSeconds() override { return m_clock.MonotonicSeconds(); }
    void Sleep(int milliseconds) override { m_clock.Sleep(milliseconds); }

private:
    TestClock& m_clock;
};
