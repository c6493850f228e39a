#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

/// The driver's own settings of one device.
struct XLDeviceInfo : DriverData {
    QString userName = "admin";
    QString secondText; ///< It is only kept.
    QString password;

    // Learned from the logger.
    SharedValue<bool> administrator = false;
    /// By which its commands name the channels of the table.
    QStringList channelTags;

    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};
