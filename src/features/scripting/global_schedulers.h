#pragma once

#include "engine/settings/program/settings_lists.h"

#include <optional>

/// Runs the program-wide schedulers of the settings. One that is added or changed counts from the moment it is first
/// seen; the others keep their run state. GUI thread only.
class GlobalSchedulers {
public:
    /// For every main tick; looks once a second.
    void RunGlobalSchedulers(TimeValue now);

private:
    void FollowSettings(TimeValue now);

    std::vector<GSInfo> m_running;
    std::optional<TimeValue> m_lastLook; ///< the second
};
