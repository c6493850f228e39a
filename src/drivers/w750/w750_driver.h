#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"
#include "drivers/w750/w750_settings.h"

/// Couplers and controllers with a row of I/O modules, on Modbus TCP or RTU. Some of the controllers run the QORN
/// program, which records by itself and has settings of its own.
class W750Driver : public OutputDriver<DriverWithSettings<W750DeviceInfo>> {
public:
    W750Driver();

protected:
    DriverAnswer TypeCommand(DeviceCommandBlock& block) override;
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer KeepAlive(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;

    DriverAnswer ListDigitalInputs(const DriverCall& call) override;
    DriverAnswer ReadDigitalInputs(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    OutputProgress StepOutputs(const DriverCall& call, DeviceOutputInfo& job) override;
    bool MakesRuntimeForOutputs() const override { return true; }

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
