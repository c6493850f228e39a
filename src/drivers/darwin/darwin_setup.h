#pragma once

// The setup of a system: received into a set file, sent from one, edited in the maker's program. GUI thread.

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_SETUP_EXPORT`.
DeviceStatus ExportDarwinSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_RESTORE`: the whole setup, or one of its two parts.
DeviceStatus RestoreDarwinSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_EDIT`.
DeviceStatus EditDarwinSetup(const DriverCall& call);
