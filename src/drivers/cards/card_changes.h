#pragma once

// Changing the settings of an instrument that may be measuring. GUI thread.

#include "drivers/cards/card_family.h"
#include "drivers/kit/driver_call.h"

#include <functional>

/// Has `change` write the device's settings while no poll reads them.
void ChangeCardSettings(int deviceIndex, const std::function<void()>& change);

/// The answer to `DEV_CMD_DEVICE_CONFIGURATION`: applies the text's lines of "channel number, function, range, time"
/// and saves them. With the first bit of the parameter, an open device is set up anew.
DeviceStatus ConfigureCardChannels(const DriverCall& call, const CardFamily& family, std::span<Card> cards);
