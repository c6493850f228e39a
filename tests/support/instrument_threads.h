#pragma once

// The instruments that a test plays answer on threads of their own, which a busy computer may keep waiting for long. A
// TestClock therefore stands until each has read and answered what it was sent.

#include <chrono>
#include <functional>
#include <span>
#include <stop_token>
#include <thread>

/// Runs an instrument. It must do its waiting for requests in `WaitForInput`.
std::jthread StartInstrument(std::function<void(const std::stop_token&)> run);

/// Waits until one of the descriptors has something for its reader; false when the time passes first. Negative ones
/// count as silent.
bool WaitForInput(std::span<const int> descriptors, std::chrono::milliseconds limit);
/// The same for a request that is under way: the instrument counts as busy meanwhile.
bool HasInput(int descriptor, std::chrono::milliseconds limit = {});

/// For a call that does its own waiting for a client.
class ClientWait {
public:
    explicit ClientWait(int descriptor);
    ~ClientWait();
    ClientWait(const ClientWait&) = delete;
    ClientWait& operator=(const ClientWait&) = delete;
};

/// Waits until no instrument has a request left; false when there is none, or when one takes longer than a second, as
/// it may itself wait for the test. Any thread.
bool LetInstrumentsAnswer();
