#include "platform/io/input_wait.h"

#include <poll.h>

#include <algorithm>
#include <vector>

namespace platform {
namespace {

int Poll(std::vector<pollfd>& requests, std::chrono::nanoseconds limit)
{
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(limit);
    const timespec time{static_cast<time_t>(seconds.count()), static_cast<long>((limit - seconds).count())};
    return ppoll(requests.data(), requests.size(), &time, nullptr);
}

} // namespace

bool WaitForInput(std::span<WatchedInput> inputs, std::chrono::nanoseconds limit)
{
    using namespace std::chrono_literals;
    // The system ends such a wait late by up to a thousandth of its length, so the end of a long one is a short one.
    constexpr std::chrono::nanoseconds ShortWait = 10ms;
    thread_local std::vector<pollfd> requests;
    requests.clear();
    for (const WatchedInput& input : inputs)
        requests.push_back({input.descriptor, POLLIN, 0});
    int ready = 0;
    if (limit > 2 * ShortWait) {
        const auto end = std::chrono::steady_clock::now() + limit;
        ready = Poll(requests, limit - ShortWait);
        limit = end - std::chrono::steady_clock::now();
    }
    if (ready == 0)
        ready = Poll(requests, std::max(limit, 0ns));
    for (std::size_t index = 0; index < inputs.size(); ++index)
        inputs[index].hasInput = ready > 0 && requests[index].revents != 0;
    return ready > 0;
}

} // namespace platform
