#pragma once

#include "common/time/time_value.h"

class CProject;
class DevicePoller;

/// Turns the newest records of the project's devices into its scan records, one for each period that the scan covers;
/// computes the channels, checks the alarms and saves what the data reduction lets through. Measurement thread.
///
/// Without a poller it saves one record without values, stamped `gapTime`, on the thread that is starting the project,
/// which has set `ProjectState::FillingRestartGap`. Never throws.
void DeviceDataToProject(CProject& project, DevicePoller* poller, TimeValue gapTime = 0);
