#pragma once

// What an MW100 tells about itself. These wait for the unit.

#include "drivers/kit/driver_call.h"
#include "drivers/mx_mw/mw/mw_settings.h"
#include "engine/devices/connection/communication_test.h"

#include <optional>

/// The settings with the equipment that the unit has now. Nothing when it cannot be read whole, of which the user is
/// told as `report` says.
std::optional<MWDeviceConfig> GetMWConfig(int index, const MWDeviceConfig& settings,
                                          TestReport report = TestReport::OnFailure);

/// All channels of the selected device. `DEV_STATUS_EXCEPTION` when it has some that the settings do not know.
DeviceStatus ListMWChannels(const DriverCall& call, const MWDeviceConfig& settings,
                            std::vector<DeviceChannelInfo>& table);
/// The answer to `DEV_CMD_GET_DEVICE_INFO`: reads the channel table. `DEV_STATUS_CONFIG_DIFFERS` when the unit has
/// other modules than the settings say.
DeviceStatus GetMWDeviceInfo(const DriverCall& call, MWDeviceConfig& settings);

/// The decimals in a line of the channel list; nothing in a line without them.
std::optional<int> MWChannelDecimals(QByteArrayView line);
