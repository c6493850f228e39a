#pragma once

#include "common/busy.h"
#include "engine/project/model/channels/channel.h"
#include "engine/project/model/channels/formula_references.h"

#include <cstdint>
#include <vector>

// Putting channels into a project that is not running, and taking them out, with all that refers to channels: formulas,
// alarm levels, groups, the settings that name channels, screen items and resource analyses. When there are many,
// another thread does it, and all channels get new addresses. `flags` may let the user cancel, which changes nothing
// and throws `WorkCancelled`. GUI thread.

class CProject;
struct ProjectSettings;

/// Inserts what `make` gives for each index below `count` before that position, or appends it. False when a formula
/// would become too long: it keeps the former channel numbers.
bool InsertProjectChannels(CProject& project, int position, int count, const std::function<Channel(int index)>& make,
                           Flags<BusyFlag> flags = BusyFlag::NoCancel);

/// Removes the channels whose byte in `marks` (by position) is not 0. Returns the new numbers of the channels whose
/// active formula referred to a removed one, which it now calls channel 0. Without `recomputeLayout` the layout has no
/// channel order until the next one.
std::vector<int> RemoveMarkedChannels(CProject& project, const std::vector<std::uint8_t>& marks,
                                      bool recomputeLayout = true, Flags<BusyFlag> flags = BusyFlag::NoCancel);

/// What refers to the channel keeps its number.
void RemoveChannelByNumber(CProject& project, int number);

/// For groups that were made when the project had `oldCount` channels.
void ShiftGroupMembers(CProject& project, int oldCount, const ChannelRenumbering& renumber);

/// The channels that the level's limit, delay and event control name.
void RenumberLevelReferences(AlarmLevelSettings& level, const ChannelRenumbering& renumber);

/// Those of all levels, and those that the formula names.
void RenumberReferences(ChannelSettings& settings, const ChannelRenumbering& renumber);

/// The triggers, trip lines, user curves, formula placeholders and printouts that name channels.
void RenumberChannels(ProjectSettings& settings, const ChannelRenumbering& renumber);

/// After the user curve of that number was deleted: formulas, limits and delays follow the later ones, and call the
/// deleted one U0, which no check lets pass.
void RemoveUserCurveReferences(CProject& project, int number);
