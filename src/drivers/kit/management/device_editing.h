#pragma once

// Changing the device table. Every change is saved and goes to the audit trail. GUI thread.

#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_table.h"

/// False, after telling the user, for a type whose driver this program lacks.
bool CheckDeviceTypeServed(DeviceType type);

/// Sets up the record behind the last device, lets the user edit it and adds it. `NoDevice` when the table is full,
/// the type has no driver (the user is told) or the user cancels.
int AddDevice(DeviceType type);
/// Runs the device's settings dialog. True when it was confirmed.
bool EditDeviceSettings(int index);
/// Makes one copy, or as many as the driver asks for.
void CopyDevice(int source);

/// Removing a device moves those behind it, so only devices from this index on can go.
int FirstRemovableDevice();
/// Removes none when one of them cannot go.
void RemoveDevices(std::vector<int> indexes);
/// For open projects that do not measure, after devices have changed their places in the table.
void FindDevicesOfIdleProjects();

/// Asks for the setup file to lock the device to, or whether to unlock it.
void ToggleSetupLock(int index);

/// For each device its name and the open projects that scan it.
QStringList CollectProjectsUsingDevices(const std::vector<int>& indexes);
/// The same, but a client asks its server.
QStringList FindProjectsUsingDevices(const std::vector<int>& indexes);

/// Whether values of the one table can stand in records of the other.
bool HaveSameInputs(const std::vector<DeviceChannelInfo>& table, const std::vector<DeviceChannelInfo>& other);
/// Reads the channel table of an open device anew, after its setup has changed, and has the running projects check it.
void QueryDeviceInfo(int index);
