#pragma once

#include "drivers/kit/driver.h"
#include "engine/devices/table/device_types.h"

/// The paper recorders OR1400, ORM and ORP, over their text protocol. Their channels are the analog ones and then, for
/// an OR1400 with that option, the digital inputs A1 to A8 and B1 to B8.
class ORDriver : public Driver {
public:
    ORDriver() : Driver("OR", {DeviceType::OR1400, DeviceType::ORM, DeviceType::ORP}) {}

protected:
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
