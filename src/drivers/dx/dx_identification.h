#pragma once

// What a recorder says of itself: its equipment, its serial number and its channels. It waits for the recorder.

#include "drivers/dx/dx_settings.h"
#include "drivers/kit/driver_call.h"

/// By which projects know the channels.
QStringList MakeDXChannelNames(const DXConfiguration& configuration);
/// The channels as they are before the recorder has described them.
std::vector<DeviceChannelInfo> MakeDXChannelTable(const DXConfiguration& configuration);
/// For requests, which name the channels from the first to the last.
QString DXLastChannelName(const DeviceInterfaceData& device);

/// Tests the recorder and reads its system file.
std::optional<DXConfiguration> GetDXConfig(int index, bool quiet = false);
/// The channels of the open device, of which there may be as many as `table` has. Without their logarithmic scales.
DeviceStatus ReadDXChannelTable(const DriverCall& call, std::vector<DeviceChannelInfo>& table);
/// Adds that of an input, which counts from 0, or of all. False when the recorder falls silent.
bool ReadDXLogScale(const DriverCall& call, int input, DeviceChannelInfo& channel);
bool ReadDXLogScales(const DriverCall& call, std::vector<DeviceChannelInfo>& table);
int CountDXInputs(const DriverCall& call, const std::vector<DeviceChannelInfo>& table);
/// The answer to `DEV_CMD_GET_DEVICE_INFO`.
DeviceStatus DXGetDeviceInfo(const DriverCall& call);
/// One line about the recorder, for the user. Nothing when it does not answer.
std::optional<QString> DescribeDX(int index);

/// The kinds of the channel table.
enum DXChannelKind {
    DXValue16 = 0,
    DXValue32 = 1,
    DXLogScale16 = 2
};
