#pragma once

// The recorder's setup: received into a file, sent from one, edited in the maker's program. GUI thread.

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_SETUP_EXPORT`.
DeviceStatus ReceiveDXSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_RESTORE`: the whole setup, or one of its two parts.
DeviceStatus DXRestoreSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_EDIT`.
DeviceStatus DXEditSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_ITEMS`: the channels' tags.
DeviceStatus DXGetSetupItems(const DriverCall& call);
