#pragma once

#include "drivers/kit/driver_call.h"

struct MXEquipment;

// The outputs that the program drives, named by their channels: "MX100 - 1: R21".
void RegisterMXDigitalOutputs(const DriverCall& call, const MXEquipment& equipment);
void RegisterMXAnalogOutputs(const DriverCall& call, const MXEquipment& equipment);
