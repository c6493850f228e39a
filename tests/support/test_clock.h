#pragma once

#include "common/time/time_value.h"
#include "platform/clock.h"

#include <QDateTime>
#include <QDeadlineTimer>
#include <QThread>

#include <atomic>

/// Stops the program's clocks while it lives. Time passes only through Advance and SleepMilliseconds, which returns
/// at once. The local zone is UTC unless SetZoneOffset says otherwise.
class TestClock : public platform::ClockSource {
public:
    /// Starts at 24.12.2024 13:05:09.
    TestClock();
    explicit TestClock(TimeValue now);
    ~TestClock() override;

    /// Steps the wall clock alone, as setting the computer's clock does.
    void Set(TimeValue now);
    void Set(int year, int month, int day, int hour = 0, int minute = 0, double second = 0);
    /// Moves the wall clock and the monotonic clock, once the test's instruments have answered (instrument_threads.h).
    void Advance(double seconds);
    /// Steps the local time while UTC stays, as a daylight-saving change does.
    void SetZoneOffset(int seconds) { m_zoneOffset = seconds; }

    int SleepCount() const { return m_sleepCount; }

    std::int64_t UtcMilliseconds() override { return m_utcMilliseconds; }
    int ZoneOffsetSeconds(std::int64_t) override { return m_zoneOffset; }
    double MonotonicSeconds() override;
    void Sleep(int milliseconds) override;

private:
    std::atomic<std::int64_t> m_utcMilliseconds = 0;
    std::atomic<std::int64_t> m_monotonicMilliseconds = 1'000'000;
    std::atomic<int> m_zoneOffset = 0;
    std::atomic<int> m_sleepCount = 0;
};

/// Runs by itself, and skips ahead on request.
class SkippingClock : public TestClock {
public:
    std::int64_t UtcMilliseconds() override { return QDateTime::currentMSecsSinceEpoch(); }
    double MonotonicSeconds() override { return QDeadlineTimer::current().deadlineNSecs() / 1e9 + ahead; }
    void Sleep(int milliseconds) override { QThread::msleep(milliseconds); }

    std::atomic<int> ahead = 0;
};
