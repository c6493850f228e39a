#pragma once

#include "drivers/darwin/darwin_system.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"

/// The DARWIN data acquisition systems, over their text protocol on a serial line, the network or the bus.
class DarwinDriver : public OutputDriver<DriverWithSettings<DarwinSystemInfo>> {
public:
    DarwinDriver() : OutputDriver("DARWIN", DarwinTypes()) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    OutputProgress StepOutputs(const DriverCall& call, DeviceOutputInfo& job) override;
    bool MakesRuntimeForOutputs() const override { return true; }
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
