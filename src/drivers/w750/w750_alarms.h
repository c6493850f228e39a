#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/w750/w750_settings.h"

/// The answer to `DEV_CMD_SET_DEVICE_PARAMETERS`: sends the alarm levels that a QORN controller is to watch by itself,
/// and compares them with what it says it holds.
DeviceStatus SendW750AlarmLevels(const DriverCall& call, W750DeviceInfo& settings);
