#pragma once

// The dialogues with a system outside its polls. All of them wait.

#include "drivers/darwin/darwin_system.h"
#include "drivers/kit/driver_call.h"

#include <stop_token>

/// For the selected device: readies it for polls, and sets up the outputs that follow the program. False when it does
/// not answer.
bool InitDarwinDevice(int index, const DarwinSystemInfo& system);
/// The same at the end of a dialogue that has changed those settings during a measurement.
void ReadyDarwinForPolls(int index);
/// Leaves those outputs to the system again.
void ReleaseDarwinOutputs(int index, const DarwinSystemInfo& system);

/// A `ClockSetter`.
bool SetDarwinClock(const DriverCall& call, bool query, const std::stop_token& stop);

/// Tests the device and reads how it is equipped. Nothing when it does not tell.
std::optional<DarwinSystemInfo> ReadDarwinConfiguration(int index);

/// All channels of the selected device, which has to be readied for polls afterwards.
DeviceStatus ListDarwinChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table);
/// The answer to `DEV_CMD_GET_DEVICE_INFO`: the channel table and the measuring interval.
DeviceStatus ReadDarwinDeviceInfo(const DriverCall& call, DarwinSystemInfo& system);
