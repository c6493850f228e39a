#pragma once

#include "engine/devices/commands/device_command.h"

#include <QString>

/// One alarm level on its way to a device, and what the device held before.
struct DeviceUpdateInfo {
    int deviceIndex = 0;
    int channelNumber = 0;
    int deviceInput = 0; ///< index in the device's channel table
    int level = 0;       ///< 0 to 7

    // What the project wants.
    bool on = false;
    int alarmType = 0; ///< the number of an `AlarmType`
    QString typeText;  ///< as the driver names it
    float limit = 0;
    float delay = 0;
    float hysteresis = 0;
    bool valueOnly = false; ///< leave the device's switch and type as they are

    // What the driver found.
    bool deviceOn = false;
    QString deviceTypeText;
    float deviceLimit = 0;
    float deviceDelay = 0;
    float deviceHysteresis = 0;

    DeviceStatus status = DEV_STATUS_CONTINUE;
    QString message;
};
