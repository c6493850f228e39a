#pragma once

#include <cstdint>

/// The clocks of the operating system. Any thread. Most code wants common/time/clock.h instead.
namespace platform {

/// Where the time comes from. The default bodies ask the system; a test installs a source of its own.
class ClockSource {
public:
    virtual ~ClockSource() = default;

    /// Milliseconds since 1970 UTC.
    virtual std::int64_t UtcMilliseconds();
    /// Seconds by which the local wall clock is ahead of UTC at that moment.
    virtual int ZoneOffsetSeconds(std::int64_t utcSeconds);
    /// Seconds since an arbitrary origin; never steps.
    virtual double MonotonicSeconds();
    virtual void Sleep(int milliseconds);
};

ClockSource& Clock();

/// Null goes back to the system's clocks. The source must outlive every thread that reads the time.
void SetClockSource(ClockSource* source);

} // namespace platform
