#pragma once

// What a logger says of itself: its equipment and its channels. It waits for the logger.

#include "drivers/kit/driver_call.h"

#include <optional>

/// The kinds of the channel table, beside `RecorderValue32`.
enum XLChannelKind {
    XLValue16 = 0,
    XLPulse = 2
};

struct XLConfiguration {
    bool isXL100 = true;
    int analogCount = 0; ///< 0 when it does not tell.
    QString identification;
};

/// By which projects know the channels: analog, pulse, digital and math channels.
QStringList MakeXLChannelNames(int analogCount);
/// "FE 1,01,08,PL01,..." and so on: all channels of the device.
QByteArray MakeXLRequest(const char* command, int analogCount);

/// Tests the logger and asks for its equipment.
std::optional<XLConfiguration> GetXLConfig(int index, bool quiet = false);
/// What a logger may take to list its channels, in seconds.
inline constexpr double XLListTimeout = 3;
/// All channels of the selected device, by their names in projects, and the logger's own tags for them.
DeviceStatus ListXLChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table, QStringList& tags);
/// The answer to `DEV_CMD_GET_DEVICE_INFO`.
DeviceStatus XLGetDeviceInfo(const DriverCall& call);
