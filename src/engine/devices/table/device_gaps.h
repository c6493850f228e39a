#pragma once

// The queue of gaps that wait to be filled from device memory. Any thread.

#include "engine/devices/table/device_id.h"

#include <QStringList>

#include <vector>

/// Unique within this run, from 1.
int NextDeviceGapId();

struct DeviceGapInfo {
    int deviceIndex = 0;
    double start = 0;
    double end = 0;      ///< 0: up to the newest data.
    double sortTime = 0; ///< When it is due.
    int state = 0;       ///< Attempts made.
    int id = NextDeviceGapId();
};

void QueueDeviceGap(const DeviceGapInfo& gap);
bool RemoveDeviceGapById(int id);
/// Replaces the queued gap that has its id. False, and nothing is queued, when that has been removed.
bool UpdateDeviceGap(const DeviceGapInfo& gap);
/// In the order in which they are due.
std::vector<DeviceGapInfo> QueuedDeviceGaps();
/// Brings `gapCount`, `firstGapTime` and `gapActive` of every device up to date.
void RefreshDeviceGapCounts();

/// The six fields, joined by the byte 0x01.
QString FormatDeviceGap(const DeviceGapInfo& gap);
QStringList ListDeviceGaps();
