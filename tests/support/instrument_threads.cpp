#include "support/instrument_threads.h"

#include <algorithm>
#include <list>
#include <memory>
#include <mutex>
#include <poll.h>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr auto LongestAnswer = 1s;
constexpr auto CheckPause = 50us;

struct Instrument {
    std::vector<int> awaited;
    bool rests = false;
};

std::mutex mutex;
std::list<Instrument> instruments;
thread_local Instrument* self = nullptr;

bool HasAnyInput(std::span<const int> descriptors, std::chrono::milliseconds limit)
{
    std::vector<pollfd> requests;
    for (const int descriptor : descriptors)
        requests.push_back({descriptor, POLLIN, 0});
    return poll(requests.data(), requests.size(), static_cast<int>(limit.count())) > 0;
}

void SetRest(bool rests, std::span<const int> awaited)
{
    if (!self)
        return;
    const std::scoped_lock lock(mutex);
    self->awaited.assign(awaited.begin(), awaited.end());
    self->rests = rests;
}

bool HaveAllAnswered()
{
    const std::scoped_lock lock(mutex);
    return std::ranges::all_of(instruments,
                               [](const Instrument& each) { return each.rests && !HasAnyInput(each.awaited, 0ms); });
}

} // namespace

std::jthread StartInstrument(std::function<void(const std::stop_token&)> run)
{
    const std::scoped_lock lock(mutex);
    const auto entry = instruments.emplace(instruments.end());
    return std::jthread([entry, run = std::move(run)](const std::stop_token& stop) {
        self = &*entry;
        run(stop);
        const std::scoped_lock end(mutex);
        instruments.erase(entry);
    });
}

bool WaitForInput(std::span<const int> descriptors, std::chrono::milliseconds limit)
{
    SetRest(true, descriptors);
    const bool hasInput = HasAnyInput(descriptors, limit);
    SetRest(false, {});
    return hasInput;
}

bool HasInput(int descriptor, std::chrono::milliseconds limit)
{
    return HasAnyInput({&descriptor, 1}, limit);
}

ClientWait::ClientWait(int descriptor)
{
    SetRest(true, {&descriptor, 1});
}

ClientWait::~ClientWait()
{
    SetRest(false, {});
}

bool LetInstrumentsAnswer()
{
    // An instrument may set the clock too.
    if (self)
        return false;
    const auto end = std::chrono::steady_clock::now() + LongestAnswer;
    while (!HaveAllAnswered()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(CheckPause);
    }
    const std::scoped_lock lock(mutex);
    return !instruments.empty();
}
