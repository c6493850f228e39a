#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_TEST_DEVICE`. An instrument that ends its lines with CR is recognised, and another model of
/// the family passes with a remark.
DeviceStatus KE2700TestDevice(const DriverCall& call);
