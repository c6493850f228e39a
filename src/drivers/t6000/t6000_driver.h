#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/t6000/t6000_settings.h"

/// The Testo transmitters T6351, T6651 and T6681, through their web server.
class T6000Driver : public DriverWithSettings<T6000Settings> {
public:
    T6000Driver() : DriverWithSettings("T6000", Types()) {}

    static const std::vector<DeviceType>& Types();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
};
