#pragma once

#include "engine/devices/table/device_types.h"

/// Lets the user pick the model of a new device from the tree of makers. `DeviceType::None` for none. GUI thread.
DeviceType SelectDeviceTypeFromCatalogue();
