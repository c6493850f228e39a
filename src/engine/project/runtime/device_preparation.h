#pragma once

// Checking and preparing a project's devices for a measurement, and keeping its channels in step with them. A failure
// leaves its reason in `LastDeviceError`. GUI thread.

#include "engine/devices/table/device_table.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/runtime/start_options.h"

class CProject;
struct Channel;

/// False, after a message, when a device's settings no longer fit the data that the project has recorded.
bool CheckDeviceSettings(CProject& project);

/// Asks the devices for their information and channel tables. True when all answered and have the project's inputs.
bool CheckDeviceChannels(CProject& project, int device = AllDevices, bool includeSuspended = false,
                         StartOptions options = {});

/// Prepares and opens the devices that are not in a measurement yet; with `force` the given one although it is
/// suspended. Those prepared before a failure stay prepared.
bool PrepareDevices(CProject& project, int device = AllDevices, bool force = false);

/// Finds the channels' inputs in the tables of the prepared devices and takes over units, decimals and serial numbers.
/// True when any input was found; the project file is then written if `save` is set.
bool DeviceChannelCheck(CProject& project, int device = AllDevices, bool save = false);

/// Tells remote clients the channel count and, `withTexts`, every channel's unit, tag, comment and decimals.
void NotifyChannelTexts(const CProject& project, bool withTexts = true);

/// Copies the serial number of the channel's device into its serial-number user columns.
void ApplySerialColumns(Channel& channel, const CProject& project);

/// After a configuration was applied: saves the buffered scans, finds the inputs again and clears what live windows
/// show of computed channels. True when that has changed what the project file is to hold.
bool OnChannelConfigChanged(CProject& project);

void SaveConfigurationAndNotify(CProject& project, int excludedClient = RemoteServer::NoClient);
