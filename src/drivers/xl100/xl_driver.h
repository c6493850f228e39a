#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/xl100/xl_settings.h"
#include "engine/devices/table/device_types.h"

/// The data logger XL100, over its text protocol on the network, a serial line or the bus.
class XLDriver : public DriverWithSettings<XLDeviceInfo> {
public:
    XLDriver() : DriverWithSettings("XL-Recorder", {DeviceType::XL100}) {}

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
