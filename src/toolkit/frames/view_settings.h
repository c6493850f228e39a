#pragma once

#include "engine/project/windows/live_settings.h"

#include <any>

/// What window layouts keep of a view, besides its kind and its place.
struct ViewSettings {
    std::any settings = {}; ///< the settings record of its kind; empty for a kind without one
    WindowHeadlines headlines = {};
};
