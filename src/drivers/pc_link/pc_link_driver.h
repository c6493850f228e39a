#pragma once

#include "drivers/kit/driver.h"
#include "engine/devices/table/device_types.h"

/// The process controllers behind the PC link protocol. They give two process values and a target set point, and take
/// set points.
class PCLinkDriver : public Driver {
public:
    PCLinkDriver() : Driver("DPMWT", {DeviceType::GSCTRL}) {}

protected:
    DriverAnswer FreeDeviceData(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
