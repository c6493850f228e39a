#pragma once

#include "engine/devices/table/device_types.h"

/// "SMSDRV": short messages that a GSM modem receives. Only its driver and the lists of types name it.
inline constexpr DeviceType SMSReceiverType{193};
