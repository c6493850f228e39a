#pragma once

// Having an MW100 measure as a device's settings say. These talk to the open unit and wait for it.

#include "drivers/kit/driver_call.h"
#include "drivers/mx_mw/mw/mw_link.h"

/// Brings the unit's rates, groups and recording in line with the settings and starts it. False when it does not
/// answer or does not start. A setting that it refuses goes to the message log.
bool ApplyMWAcquisitionSettings(const DriverCall& call, MWDeviceConfig& settings);

/// Without `states` it computes and records as the settings say.
bool StartDAQ(const DriverCall& call, MWDeviceConfig& settings, std::optional<Flags<MWState>> states = {});
/// What it did before.
Flags<MWState> StopDAQ(const DriverCall& call);
