#pragma once

#include "engine/project/model/channels/formula_references.h"

#include <optional>
#include <vector>

class CProject;

// For what names channels by number, and is to follow them when channels are inserted or removed.

/// The unique ids, by position.
std::vector<int> ChannelIds(const CProject& project);

/// Where the channels that had these ids, by position, are now; 0 for one that is gone. Nothing while all are in their
/// places.
std::optional<ChannelRenumbering> FollowChannels(const std::vector<int>& idsBefore, const CProject& project);
