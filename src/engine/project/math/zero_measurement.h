#pragma once

class CProject;

/// Lists the records of the project's zero-measurement file and takes the selected one as the channels' zero values.
/// False when there is no such file, or when it cannot be read or lacks that record, which clears the selection.
/// Needs `InitScanDevices` and `InitMath`. GUI thread.
bool ReadZeroMeasurement(CProject& project);

/// Once another record is selected: the channels have no zero values until one is read. GUI thread.
void ForgetZeroValues(CProject& project);
