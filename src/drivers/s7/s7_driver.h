#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"
#include "drivers/s7/s7_settings.h"
#include "engine/devices/table/device_types.h"

/// Makes an S7 PLC an instrument: every scan reads its variables, and outputs write to them.
class S7Driver : public OutputDriver<DriverWithSettings<S7DeviceInfo>> {
public:
    S7Driver() : OutputDriver("S7", {DeviceType::S7}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    OutputProgress StepOutputs(const DriverCall& call, DeviceOutputInfo& job) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
