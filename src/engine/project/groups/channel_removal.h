#pragma once

#include "engine/project/model/channels/formula_references.h"

#include <cstdint>
#include <vector>

// Taking channels out of a project that is not running, and renumbering what refers to channels. GUI thread.

class CProject;
struct AlarmLevelSettings;

/// Removes the channels whose byte in `marks` (by position) is not 0, and renumbers formulas, alarm levels, groups,
/// the settings that name channels, screen items and resource analyses. Returns the new numbers of the channels whose
/// active formula referred to a removed one, which it now calls channel 0. Without `recomputeLayout` the layout has no
/// channel order until the next one.
std::vector<int> RemoveMarkedChannels(CProject& project, const std::vector<std::uint8_t>& marks,
                                      bool recomputeLayout = true);

/// Only the channel itself; references stay as they are.
void RemoveChannelByNumber(CProject& project, int number);

/// For groups that were made when the project had `oldCount` channels.
void RenumberGroups(CProject& project, int oldCount, const ChannelRenumbering& renumber);

/// The channels that the level's limit, delay and event control name.
void RenumberLevelReferences(AlarmLevelSettings& level, const ChannelRenumbering& renumber);

// After `delta` channels were inserted at a place, or with a negative one removed there. Formulas are shifted by
// `ShiftFormulaChannelNumbers`.

/// The limits and delays that name a channel; a removed one becomes channel 0.
void ShiftLevelTextReferences(CProject& project, int number, int delta);
/// The event channels of the levels' delays; the event control by a removed one is switched off.
void ShiftLevelChannelReferences(CProject& project, int position, int delta);
void ShiftGroupMembers(CProject& project, int position, int delta);
/// Those three, the settings that name channels (triggers, trip lines, printouts), the screen items and the resource
/// analyses.
void ShiftChannelReferences(CProject& project, int number, int delta);

/// After the user curve of that number was deleted: formulas, limits and delays follow the later ones, and call the
/// deleted one U0, which no check lets pass.
void RemoveUserCurveReferences(CProject& project, int number);
