#pragma once

#include "drivers/kit/driver.h"

/// The HR, LR, DA2500, µR and VR recorders, over their text protocol on a serial line or the bus.
class YRecorderDriver : public Driver {
public:
    YRecorderDriver();

protected:
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};

/// What a recorder may take to list its channels, in seconds.
inline constexpr double YRecorderListTimeout = 1;
/// All channels of the selected device, by their names in projects.
DeviceStatus ListYRecorderChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table);
