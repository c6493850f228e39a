#pragma once

// Dialogues with a sensor, which wait for its replies. The device is open and selected.

#include "drivers/umb/umb_settings.h"

#include <optional>

bool DoesUMBAnswer(int index, int deviceClass);
/// The class and all channels; nothing when the sensor does not tell.
std::optional<UMBDeviceSettings> DiscoverUMBChannels(int index, int deviceClass);
