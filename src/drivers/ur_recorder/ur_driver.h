#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/ur_recorder/ur_settings.h"
#include "engine/devices/table/device_types.h"

/// The recorders uR10000 and uR20000, over their text protocol on the network, a serial line or the bus.
class URDriver : public DriverWithSettings<UR10000Settings> {
public:
    URDriver() : DriverWithSettings("UR10000", {DeviceType::UR10000, DeviceType::UR20000}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Login(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};

/// For requests, which name the channels from the first to the last.
QString UR10000LastChannelName(const DeviceInterfaceData& device);
/// All channels of the selected device.
DeviceStatus ListURChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table);
