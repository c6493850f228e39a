#pragma once

// What the device manager offers for each device type. Any thread.

#include "engine/devices/table/device_id.h"

#include <algorithm>
#include <initializer_list>

inline bool IsAnyTypeOf(DeviceType type, std::initializer_list<DeviceType> types)
{
    return std::ranges::find(types, type) != types.end();
}

inline bool IsInFamilies(DeviceType type, std::initializer_list<DeviceType> families)
{
    return IsAnyTypeOf(GetDeviceFamily(type), families);
}

/// The DX, MV, FX and CX recorders.
bool IsPaperlessRecorder(DeviceType type);
/// The WT power meters that have a login and harmonic analysis.
bool IsPowerAnalyser(DeviceType type);

/// The user cannot change the number of its channels.
bool HasFixedChannelCount(DeviceType type);
/// For a new device whose driver sets no defaults.
int GetDefaultChannelCount(DeviceType type);

bool CanCopyDeviceType(DeviceType type);
bool CanTransferSetupOf(DeviceType type);
bool HasOwnSetupEditor(DeviceType type);
/// Its setup is edited by a program of the maker, of which one may run at a time.
bool HasExternalSetupEditor(DeviceType type);

/// The name of its icon.
const char* GetDevicePictureName(DeviceType type);
