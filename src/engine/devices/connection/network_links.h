#pragma once

// The network connections of the devices. Devices with the same address and port share one. Any thread.

#include "engine/devices/table/device_table.h"

/// Sets the TCP port of the device's family and gives the device a link of its own. Nothing for other interfaces.
void InitNetworkDevice(int index);
/// `InitNetworkDevice` for many; returns how many devices own a link.
int PrepareNetworkDevices(DeviceScope scope = DeviceScope::All);
void ResetDeviceNetLink(int index);
/// Makes it a network device with an address in this computer's network, for the user to complete.
void PresetDeviceNetworkAddress(int index);

/// Points the device at another's link when that is connected to its address and port.
void ShareNetworkConnection(int index);
/// Ends the device's part in a shared link. True when the link lives on with another device.
bool HandOverNetConnection(int index);
/// Goes back to the device's own link when the borrowed one is down and no measurement of its owner will restore it.
void LeaveAbandonedNetLink(int index);

/// The link that the device uses, its own or another's; null when it has none.
std::shared_ptr<XNet> GetDeviceNetConnection(int index);
/// True also for a device that is not on the network.
bool IsNetDeviceConnected(int index);
