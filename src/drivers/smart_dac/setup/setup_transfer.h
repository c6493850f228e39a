#pragma once

// A recorder's setup on its way between the recorder, a file and the user. GUI thread.

#include "drivers/smart_dac/smart_dac_settings.h"

/// These answer `DEV_CMD_SETUP_EXPORT`, `DEV_CMD_SETUP_RESTORE` and `DEV_CMD_SETUP_ITEMS`.
DeviceStatus SmartDacExportSetup(const DriverCall& call);
DeviceStatus SmartDacRestoreSetup(const DriverCall& call, const SmartDacDeviceInfo& settings);
DeviceStatus SmartDacGetSetupItems(const DriverCall& call);
