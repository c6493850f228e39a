#pragma once

// What a logger tells about itself and its channels. These functions wait for replies; the device is open and selected
// unless said otherwise.

#include "drivers/gl_logger/gl_settings.h"
#include "drivers/kit/driver_call.h"
#include "drivers/kit/setup_watch.h"

#include <stop_token>

/// Sends the query, without its line end. Nothing when no reply came.
std::optional<QByteArray> AskGL(int index, const QByteArray& query);
void SendToGL(int index, const QByteArray& command);

/// The answer to `DEV_CMD_GET_DEVICE_INFO`. Opens the device.
DeviceStatus ReadGLDeviceInfo(const DriverCall& call, const GLDeviceInfo& settings);
/// After an outage: finds out whether the logger's channels were set up anew (`KeepsWholeChannelTable`). False when it
/// does not tell, or when it was stopped.
bool CheckGLChannels(const DriverCall& call, const GLDeviceInfo& settings, const std::stop_token& stop);
/// Between two scans: the same for one channel, or for all of a GL100, whose channels depend on each other.
SetupAnswer AskForGLChannel(const DriverCall& call, const GLDeviceInfo& settings, int position);
/// How many channels of each kind it has. Opens the device; nothing without an answer.
std::optional<GLDeviceInfo> ReadGLChannelCounts(int index);

/// Does nothing unless the settings or electronic records want it.
void LockGLKeyboard(const DriverCall& call);
/// Reports a logger that keeps no copy of the data in its own memory, or has little room left for it.
void CheckGLMedia(const DriverCall& call);
