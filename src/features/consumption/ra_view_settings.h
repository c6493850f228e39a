#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <optional>

/// What an analysis window is opened with, and window layouts keep.
struct RAViewSettings {
    QString name = {}; ///< of the analysis
    /// Within the period that is shown; 0 is the present, and none the end of the recorded data.
    std::optional<TimeValue> time = {};
    bool automaticUpdate = false;
    bool locked = false;
    std::optional<int> index = {}; ///< in the project's list, which tells namesakes apart; not stored
};
