#pragma once

// The file in which the gaps that wait for a download from device memory outlast the program. Any thread.

#include "common/time/calendar.h"

#include <vector>

/// At the start of the program: takes in what the last run has left.
void LoadDeviceGaps();
/// Whether some are yet to be given to the device.
bool HasLeftDeviceGaps(int deviceIndex);
/// Gives the gaps that were left to the device, once.
std::vector<TimeRange> TakeLeftDeviceGaps(int deviceIndex);
/// Brings the file up to date with the queue.
void SaveDeviceGaps();
/// At the end of the program: the same for the last time. The measurements that end now drop their gaps.
void KeepDeviceGapsForNextStart();
