#pragma once

// The connection to a recorder: its login, its test and its own recording. All of it waits.

#include "drivers/dx/dx_settings.h"
#include "drivers/kit/recorder/recorder_exchange.h"

#include <optional>

/// The answer to `DEV_CMD_LOGIN`. On the network a recorder greets, and its greeting says what it asks for.
DeviceStatus DXLogin(const DriverCall& call);
/// The answer to `DEV_CMD_TEST_DEVICE`. It also learns whether the login is an administrator's.
DeviceStatus DXTestDevice(const DriverCall& call);

// For the open device.

/// Looks once a second, `attempts` times at most, until none of the states is left.
bool AwaitDXStateEnd(int index, Flags<RecorderState> states, int attempts);

/// Stops the recording and the computation if they run. Returns the status before.
Flags<RecorderState> DXStopDAQ(int index);
/// Starts those of the two that are given. False when the recorder does not confirm the recording.
bool DXStartDAQ(const DriverCall& call, Flags<RecorderState> states);

/// The answer to `DEV_CMD_SET_RECORDING`: `DEV_STATUS_ERROR` also when the recorder refuses or does not confirm.
DeviceStatus DXSetRecording(const DriverCall& call);
/// The answer to `DEV_CMD_USER_COMMAND`, with which a script stops and restarts the recorder.
DeviceStatus DXUserCommand(const DriverCall& call);

/// For a recorder that takes new settings only in its engineering mode.
bool NeedsEngineeringMode(const DriverCall& call);
/// Asks for that mode, and again while the recorder is not ready for it. The last answer tells.
RecorderReply EnterEngineeringMode(int index, int attempts, int pauseMilliseconds);
/// Stores the settings and leaves the mode.
void LeaveEngineeringMode(const DriverCall& call);
