#pragma once

// An MW100's setup on its way between the unit, a file and the user. GUI thread.

#include "drivers/kit/driver_call.h"
#include "drivers/mx_mw/mw/mw_settings.h"

// These answer `DEV_CMD_SETUP_EXPORT`, `DEV_CMD_SETUP_RESTORE` and `DEV_CMD_SETUP_ITEMS`.
DeviceStatus ExportMWSetup(const DriverCall& call, const MWDeviceConfig& settings);
DeviceStatus RestoreMWSetup(const DriverCall& call, MWDeviceConfig& settings);
DeviceStatus ListMWSetupTags(const DriverCall& call, const MWDeviceConfig& settings);
