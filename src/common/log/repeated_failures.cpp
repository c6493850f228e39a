#include "common/log/repeated_failures.h"

#include "common/log/guarded.h"
#include "common/time/clock.h"

#include <map>
#include <mutex>
#include <string>

namespace {

constexpr double QuietSeconds = 60;

bool IsDue(const char* operation)
{
    static std::mutex lock;
    static std::map<std::string, double, std::less<>> loggedAt;
    const std::scoped_lock hold(lock);
    const double now = GetPerformanceSeconds();
    const auto [entry, isFirst] = loggedAt.try_emplace(operation, now);
    if (!isFirst && now - entry->second < QuietSeconds)
        return false;
    entry->second = now;
    return true;
}

} // namespace

void LogRepeatedException(const char* operation) noexcept
{
    try {
        if (!IsDue(operation))
            return;
    } catch (...) {
        // Out of memory: the log may still take it.
    }
    LogCaughtException(operation);
}
