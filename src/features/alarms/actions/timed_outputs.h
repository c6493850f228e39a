#pragma once

#include "common/time/time_value.h"
#include "engine/hooks/automatic_actions.h"

#include <mutex>
#include <optional>
#include <vector>

/// Pulses of digital outputs.
class TimedOutputs {
public:
    /// Any thread; never waits for a device. See `AutomaticActions::AddOutput`.
    void Add(const AAMOutputInfo& output, bool unlessQueued);
    /// Switches waiting outputs on and expired ones off, then takes over those added since. One thread only.
    void HandleOutputs(TimeValue now);
    /// The same thread.
    bool HasPulses();

private:
    struct Pulse {
        AAMOutputInfo output;
        std::optional<TimeValue> start = {};
        bool done = false;
    };

    /// True when a wanted state has changed.
    bool RequestStates(TimeValue now);

    std::mutex m_mutex;
    std::vector<Pulse> m_work;
    std::vector<Pulse> m_incoming;
};
