#pragma once

#include "engine/devices/table/device_id.h"

/// Lets the user pick the model of a new device from the tree of makers. `NoDeviceType` for none. GUI thread.
DeviceType SelectDeviceTypeFromCatalogue();
