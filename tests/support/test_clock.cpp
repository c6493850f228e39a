#include "support/test_clock.h"

#include "support/instrument_threads.h"

#include <chrono>
#include <cmath>
#include <thread>

namespace {

constexpr TimeValue DefaultStart = 1735063509.0;

std::int64_t ToMilliseconds(double seconds)
{
    return std::llround(seconds * 1000);
}

} // namespace

TestClock::TestClock() : TestClock(DefaultStart) {}

TestClock::TestClock(TimeValue now)
{
    Set(now);
    platform::SetClockSource(this);
}

TestClock::~TestClock()
{
    platform::SetClockSource(nullptr);
}

void TestClock::Set(TimeValue now)
{
    m_utcMilliseconds = ToMilliseconds(now - RuntimeZoneOffset - m_zoneOffset);
}

void TestClock::Set(int year, int month, int day, int hour, int minute, double second)
{
    const std::chrono::sys_days date = std::chrono::year(year) / month / day;
    const double midnight = static_cast<double>(date.time_since_epoch().count()) * SecondsPerDay + RuntimeZoneOffset;
    Set(midnight + hour * SecondsPerHour + minute * SecondsPerMinute + second);
}

void TestClock::Advance(double seconds)
{
    LetInstrumentsAnswer();
    m_utcMilliseconds += ToMilliseconds(seconds);
    m_monotonicMilliseconds += ToMilliseconds(seconds);
}

double TestClock::MonotonicSeconds()
{
    return static_cast<double>(m_monotonicMilliseconds) / 1000;
}

void TestClock::Sleep(int milliseconds)
{
    ++m_sleepCount;
    Advance(milliseconds / 1000.0);
    std::this_thread::yield();
}
