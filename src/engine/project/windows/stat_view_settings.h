#pragma once

#include "common/time/calendar.h"
#include "engine/project/model/settings/automation_settings.h"

#include <optional>
#include <vector>

/// What a window layout keeps of a statistics window.
struct StatViewSettings {
    bool groupManagerShown = false;
    QString groupPath = {};
    TimeRange range = {};
    std::vector<int> channels = {}; ///< 0-based positions of those that are shown; empty for all
    bool captured = false;
    /// Its five switches replace the program-wide ones. Layout files do not hold them.
    std::optional<StatisticPrintOptions> switches = {};
};
