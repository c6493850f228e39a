#pragma once

// An MX100's setup on its way between the unit, a file and the user. GUI thread.

#include "drivers/kit/driver_call.h"
#include "drivers/mx_mw/mx/mx_library.h"
#include "drivers/mx_mw/setup/mx_setup_data.h"

/// The whole setup that the unit's configuration stands for.
MXSetupData MakeMXSetup(const ZelkMxConfig& config);
/// The channel with that number. Its relays are left out.
MXSetupChannelInfo MakeMXSetupChannel(const ZelkMxConfig& config, int channel);
/// Gives the unit's configuration the settings of the setup; channels that the unit lacks are passed over.
void ApplyMXSetup(const MXSetupData& setup, ZelkMxConfig& config);

/// These answer `DEV_CMD_SETUP_EXPORT`, `DEV_CMD_SETUP_RESTORE` and `DEV_CMD_SETUP_ITEMS`.
DeviceStatus SaveMXSetup(const DriverCall& call);
DeviceStatus MXRestoreSetup(const DriverCall& call);
DeviceStatus GetMXSetupItems(const DriverCall& call);
