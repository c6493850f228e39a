#pragma once

#include "drivers/darwin/darwin_system.h"
#include "drivers/kit/driver_with_settings.h"

/// The DARWIN data acquisition systems, over their text protocol on a serial line, the network or the bus.
class DarwinDriver : public DriverWithSettings<DarwinSystemInfo> {
public:
    DarwinDriver() : DriverWithSettings("DARWIN", DarwinTypes()) {}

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
    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    DriverAnswer WriteOutputs(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
