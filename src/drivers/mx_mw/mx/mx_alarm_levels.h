#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_SET_DEVICE_PARAMETERS`: brings the unit's alarm levels in line with a project's. They reach
/// it together. It may wait.
DeviceStatus MXSetDeviceParameters(const DriverCall& call);
