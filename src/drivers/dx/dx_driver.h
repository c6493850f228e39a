#pragma once

#include "drivers/dx/dx_settings.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"

/// The paperless recorders DX, MV, FX and CX, over their text protocol on the network, a serial line or the bus.
class DXDriver : public OutputDriver<DriverWithSettings<DXSettingsInfo>> {
public:
    DXDriver() : OutputDriver("DX-Recorder", DXTypes()) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Login(const DriverCall& call) override;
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
