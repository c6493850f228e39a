#pragma once

// The one door to the devices and to recorded data. It runs on the caller's thread and takes no lock.

#include "engine/devices/commands/device_command_block.h"

/// Presets `status` and `handled`, then routes the block by its code. The answer is in the block.
void ProcessDeviceCommand(CProject* project, DeviceCommandBlock& block);
/// For a command without arguments.
DeviceStatus SendDeviceCommand(DeviceCommand code, int deviceIndex);

/// The program option that lets drivers fill gaps from device memory. While it is off they get no `DEV_CMD_FILL_GAP`.
bool IsGapFillingAfterReconnectOn();
