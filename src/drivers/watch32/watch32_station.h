#pragma once

// The text protocol of the stations. Each of their replies ends with ETX.

#include "drivers/watch32/watch32_settings.h"
#include "engine/devices/table/scan_record.h"

#include <optional>

struct DriverCall;

inline constexpr char Watch32ReplyEnd = 3;

/// The answer to `DEV_CMD_LOGIN`.
DeviceStatus LogInToWatch32(const DriverCall& call, const Watch32Settings& settings);
/// Ends the connection on the station's side. The device is selected.
void SayGoodbyeToWatch32(int index);
/// The same, unless a measurement goes on with the connection.
void LogOutOfWatch32(int index);

/// The serial number and the channels, from the reply to "I".
Watch32Settings ParseWatch32Configuration(QByteArrayView reply);
/// Opens the station. Nothing when it doesn't answer.
std::optional<Watch32Settings> ReadWatch32Configuration(int index);
/// The same of a station that is open and selected.
std::optional<Watch32Settings> AskWatch32Configuration(int index);

/// The channel's value in the reply to "D".
DeviceScanValue FindWatch32Value(QByteArrayView reply, const Watch32ChannelInfo& channel);
