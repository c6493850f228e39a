#pragma once

// The file in which the devices' gaps outlast a restart. Any thread.

#include "common/time/time_value.h"
#include "engine/devices/table/device_id.h"

#include <QString>

#include <vector>

/// A time in which a device delivered no data. Its index is no part of it, since that changes when others are removed.
struct FGFDeviceInfo {
    DeviceType deviceType = NoDeviceType;
    int specifier = 0;
    QString serialNumber = {};
    TimeValue gapStart = 0;
    TimeValue gapEnd = 0; ///< 0 while it lasts
};

bool WriteGapBackup(const std::vector<FGFDeviceInfo>& gaps);
/// Without the gaps of devices that are gone; empty when the file is missing or damaged.
std::vector<FGFDeviceInfo> ReadGapBackup();
