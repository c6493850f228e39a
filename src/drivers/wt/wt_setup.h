#pragma once

// Setup files of the power meters. Those of the newer models hold the choice of items, the others the instrument's
// listing and the functions of its channels. GUI thread.

#include "drivers/kit/driver_call.h"

/// Stands before the items when they are those with harmonics.
inline constexpr QByteArrayView WTListMarker = "\x01HA\r\n";

/// The answer to `DEV_CMD_SETUP_EXPORT`.
DeviceStatus ReceiveWTSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_RESTORE`, for the newer models.
DeviceStatus SendWTSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_ITEMS`, for the newer models.
DeviceStatus ReadWTSetupItems(const DriverCall& call);
