#pragma once

#include "drivers/easybus/easybus_settings.h"
#include "drivers/kit/driver_with_settings.h"

/// Measuring modules on an EASYBUS line. Those with a data logger fill the gaps that an interruption leaves.
class EasybusDriver : public DriverWithSettings<EBDeviceSettings> {
public:
    EasybusDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
