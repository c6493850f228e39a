#pragma once

// Which driver serves which device type. Filled at start-up, before any other thread runs; read by any thread.

#include "engine/devices/table/device_id.h"

#include <QString>

#include <functional>

struct DeviceCommandBlock;

struct DriverDescriptor {
    /// Called on the sender's thread, so a driver guards its own state.
    std::function<void(DeviceCommandBlock&)> entry;
    QString name;
};

inline constexpr int MaxDrivers = 500;
/// Serves every type that no driver claims. It accepts all commands and handles none.
inline constexpr int BuiltInDriverIndex = 0;

/// Returns the driver's index, or `BuiltInDriverIndex` when the registry is full.
int RegisterDriver(DriverDescriptor descriptor);
int DriverCount();
const DriverDescriptor& GetDriver(int driverIndex);

/// Sends `DEV_CMD_INIT_DRIVER` to every driver, with the driver's own index in `parameter`.
void InitAllDrivers();
/// A driver's answer to `DEV_CMD_INIT_DRIVER`.
void ClaimDeviceType(DeviceType type, int driverIndex);
int GetDriverIndexOfType(DeviceType type);
/// False for a type whose driver this program lacks.
bool IsDeviceTypeServed(DeviceType type);

/// Calls the driver of the device or, for a negative index, of the block's `deviceType`. An exception becomes
/// `DEV_STATUS_EXCEPTION` and a log line. Everyone else goes through `ProcessDeviceCommand`.
void CallDriver(int deviceIndex, DeviceCommandBlock& block);
