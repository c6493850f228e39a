#pragma once

// The queue of gaps that wait to be filled from device memory. Any thread.

#include "engine/devices/table/device_types.h"

#include <QStringList>

#include <optional>

/// Unique within this run, from 1.
int NextDeviceGapId();

/// Drivers keep their own download queues of the same record.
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
/// The first queued gap of any device of the type.
std::optional<DeviceGapInfo> FindDeviceGapOfType(DeviceType type);
/// Brings `gapCount`, `firstGapTime` and `gapActive` of every device up to date.
void RefreshDeviceGapCounts();

/// The six fields, joined by the byte 0x01.
QString FormatDeviceGap(const DeviceGapInfo& gap);
QStringList ListDeviceGaps();
