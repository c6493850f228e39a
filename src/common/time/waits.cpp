#include "common/time/waits.h"

#include "common/time/clock.h"

#include <cmath>
#include <mutex>
#include <optional>

TimeValue GetClockSnapped()
{
    constexpr double SnapWindow = 0.1;
    const TimeValue now = GetLocalTimeSeconds();
    return now - std::floor(now) < SnapWindow ? std::floor(now) : now;
}

TimeValue GetClockForDeletion()
{
    constexpr double Tolerance = 2.0 * SecondsPerHour; // summer time may begin, and the computer may have slept
    static std::mutex mutex;
    static std::optional<double> trusted; // the clock less the precise seconds, as is what follows
    static double proposed = 0;
    static double proposedSince = 0;

    const std::scoped_lock lock(mutex);
    const double precise = GetPerformanceSeconds();
    const double shown = GetLocalTimeSeconds() - precise;
    if (!trusted || shown <= *trusted + Tolerance) {
        trusted = proposed = shown;
        return shown + precise;
    }
    if (std::abs(shown - proposed) > Tolerance) {
        proposed = shown;
        proposedSince = precise;
    } else if (precise - proposedSince >= SecondsPerDay) {
        trusted = shown;
    }
    return *trusted + precise;
}

TimeValue ComputeRelativeStartTime(bool relative, int amount, RelativeTimeUnit unit, TimeValue fixedTime)
{
    if (!relative)
        return fixedTime;

    const TimeValue now = GetLocalTimeSeconds();
    const double count = amount;
    switch (unit) {
    case RelativeTimeUnit::Minutes:
        return now - count * SecondsPerMinute;
    case RelativeTimeUnit::Hours:
        return now - count * SecondsPerHour;
    case RelativeTimeUnit::Days:
        return now - count * SecondsPerDay;
    }
    return now;
}

void WaitForNextSecond()
{
    constexpr double LongestWait = 1.1;
    const double second = std::floor(GetLocalTimeSeconds());
    WaitUntil([second] { return std::floor(GetLocalTimeSeconds()) != second; }, LongestWait, 1);
}

bool WaitForIntValue(const std::atomic<int>& variable, int value, double timeoutSeconds, int sleepMilliseconds)
{
    return WaitUntil([&] { return variable == value; }, timeoutSeconds, sleepMilliseconds);
}

bool WaitWhileIntValue(const std::atomic<int>& variable, int value, double timeoutSeconds, int sleepMilliseconds)
{
    return WaitUntil([&] { return variable != value; }, timeoutSeconds, sleepMilliseconds);
}
