#pragma once

#include "drivers/kit/driver.h"
#include "engine/devices/table/device_types.h"

/// The hand-held instruments that are read with one binary request.
class TestoDriver : public Driver {
public:
    TestoDriver() : Driver("Testo", {DeviceType::TESTO645}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
};
