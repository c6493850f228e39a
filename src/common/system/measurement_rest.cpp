#include "common/system/measurement_rest.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace {

struct Rest {
    std::mutex lock;
    std::condition_variable ended;
    bool wakeCall = false;
};

Rest& TheRest()
{
    // Never destroyed: a measurement thread that was abandoned in a driver may still come back to it.
    static Rest& rest = *new Rest;
    return rest;
}

} // namespace

void WakeMeasurement()
{
    Rest& rest = TheRest();
    {
        const std::scoped_lock lock(rest.lock);
        rest.wakeCall = true;
    }
    rest.ended.notify_one();
}

void RestUntilMillisecond(int ahead)
{
    constexpr std::chrono::milliseconds Step{1};
    // Scans fall due as the clock steps to a new millisecond, so a pass that begins just then is not late for them.
    const auto toNextStep = Step - std::chrono::system_clock::now().time_since_epoch() % Step;
    Rest& rest = TheRest();
    std::unique_lock lock(rest.lock);
    if (ahead > 1 && !rest.wakeCall) {
        rest.ended.wait_for(lock, toNextStep + (ahead - 1) * Step, [&rest] { return rest.wakeCall; });
    } else {
        lock.unlock();
        std::this_thread::sleep_for(toNextStep);
        lock.lock();
    }
    rest.wakeCall = false;
}
