#pragma once

#include "engine/hooks/settings_dialogs.h"

#include <span>

/// Writes an operator's changes of state, type, limit and delay into the channels of these numbers, also while the
/// project runs. Records each in the audit trail, passes it on to devices and clients, and saves the project.
/// False, with nothing changed, when a limit or delay is neither a number nor a valid reference. When the server of a
/// remote view is not reached, the user is told, and what was not sent stays as it was. GUI thread.
bool ApplyOperatorAlarmChanges(CProject& project, std::span<const int> channelNumbers, AlarmBlockChanges changes);
