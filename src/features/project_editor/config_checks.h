#pragma once

// What a configuration has to pass before it is saved. GUI thread.

#include "features/project_editor/config_session.h"

/// Stores the entries above the grid in the edited project. False for a sample rate that is none.
bool StoreScanChoices(ConfigSession& session);
/// Tells the user what is wrong with input names, scales, alarm values, SQL column names or the cameras of image
/// actions. On the way it limits logarithmic scales and lets empty units follow the device.
bool CheckChannels(ConfigSession& session);
/// Asks when the change lets sums over scans read back otherwise than they were shown. After the formulas were
/// compiled.
bool ConfirmRecomputedSums(const ConfigSession& session);
