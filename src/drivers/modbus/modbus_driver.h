#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"
#include "drivers/modbus/modbus_settings.h"
#include "engine/devices/table/device_types.h"

/// A Modbus master for devices on TCP and on serial lines.
class ModbusDriver : public OutputDriver<DriverWithSettings<ModbusSettings>> {
public:
    static constexpr int DefaultPort = 502;

    ModbusDriver() : OutputDriver("Modbus", {DeviceType::MODBUS}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer KeepAlive(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    OutputProgress StepOutputs(const DriverCall& call, DeviceOutputInfo& job) override;
    bool MakesRuntimeForOutputs() const override { return true; }
    DriverAnswer OtherCommand(const DriverCall& call) override;
    DriverAnswer TypeCommand(DeviceCommandBlock& block) override;
};
