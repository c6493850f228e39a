#pragma once

#include "common/time/time_value.h"

class CProject;

/// Turns what the project's devices have answered into its scan records, one for each period that the scan covers;
/// computes the channels, checks the alarms and saves what the data reduction lets through. Measurement thread.
///
/// While `ProjectState::FillingRestartGap` is set, it saves one record without values, stamped `gapTime`, on the thread
/// that is starting the project. Never throws.
void DeviceDataToProject(CProject& project, TimeValue gapTime = 0);
