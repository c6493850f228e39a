#pragma once

// Commands that the device layer sends on behalf of others. They run on the caller's thread.

#include "engine/devices/table/device_table.h"

struct ChannelRange;

/// Has the drivers publish their channel names. Follows every load of the device configuration.
void UpdateAllDevices(DeviceScope scope = DeviceScope::All);

/// Sends `DEV_CMD_KEEP_ALIVE` when the device is in use and its driver asked for it. Measurement thread.
void KeepDeviceAlive(int index);

/// A device has a new frame or new data. Tells the driver of `target` or, when that is negative, triggers the running
/// projects whose trigger device it is.
void NotifyImageReady(int index, int target);

/// Asks the driver; one that does not know gets one row of its channels, with values from 0 to 100.
void GetChannelRangeDefaults(int index, ChannelRange& range);
