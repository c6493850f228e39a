#include "platform/clock.h"

#include <atomic>
#include <chrono>
#include <ctime>
#include <mutex>
#include <thread>
#include <utility>

namespace platform {
namespace {

std::atomic<ClockSource*> installedSource = nullptr;

} // namespace

std::int64_t ClockSource::UtcMilliseconds()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

int ClockSource::ZoneOffsetSeconds(std::int64_t utcSeconds)
{
    thread_local std::int64_t refreshedAt = -1;
    thread_local int offset = 0;
    if (utcSeconds != refreshedAt) {
        // The C library has a lock of its own, but ThreadSanitizer cannot see it.
        static std::mutex zoneLock;
        static std::time_t zoneReadAt = 0;
        const std::scoped_lock lock(zoneLock);
        // Noticing a changed zone costs a system call, so it is done once per second and not for each file of a folder.
        if (const std::time_t now = std::time(nullptr); std::exchange(zoneReadAt, now) != now)
            tzset();
        const std::time_t time = utcSeconds;
        std::tm fields = {};
        offset = localtime_r(&time, &fields) ? static_cast<int>(fields.tm_gmtoff) : 0;
        refreshedAt = utcSeconds;
    }
    return offset;
}

double ClockSource::MonotonicSeconds()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void ClockSource::Sleep(int milliseconds)
{
    if (milliseconds > 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    else
        std::this_thread::yield();
}

ClockSource& Clock()
{
    static ClockSource system;
    ClockSource* source = installedSource.load();
    return source ? *source : system;
}

void SetClockSource(ClockSource* source)
{
    installedSource.store(source);
}

} // namespace platform
