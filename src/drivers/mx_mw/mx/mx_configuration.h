#pragma once

// What an MX100 tells about itself, and how it is made ready to measure. These wait for the unit.

#include "drivers/kit/driver_call.h"
#include "drivers/mx_mw/mx/mx_library.h"
#include "drivers/mx_mw/mx/mx_settings.h"
#include "engine/devices/connection/communication_test.h"

#include <optional>

class MXUnit;

/// The module in the slot. A wide one reaches into the slots behind it.
std::uint32_t MXModuleCodeAt(const ZelkMxConfig& config, int slot);

/// The settings with the equipment that the unit has now. Nothing when it cannot be read, of which the user is told as
/// `report` says. GUI thread.
std::optional<MXDeviceConfig> ReadMXDeviceConfig(int index, const MXDeviceConfig& settings,
                                                 TestReport report = TestReport::Never);

/// The channel table of a unit that is set up so.
std::vector<DeviceChannelInfo> ListMXChannels(const ZelkMxConfig& config, const MXDeviceConfig& settings);

/// The answer to `DEV_CMD_GET_DEVICE_INFO`: reads the channel table. `DEV_STATUS_CONFIG_DIFFERS` when the unit has
/// other modules than the settings say.
DeviceStatus MXGetDeviceInfo(const DriverCall& call, const MXDeviceConfig& settings);

/// Sends the unit its intervals and card settings where they differ, and starts its FIFOs. `forceBackup`: the backup
/// is switched also on a unit that keeps that setting itself.
bool InitDevice(const DriverCall& call, const MXDeviceConfig& settings, bool forceBackup);
