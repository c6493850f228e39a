#pragma once

#include "drivers/kit/recorder/output_commands.h"
#include "drivers/smart_dac/smart_dac_settings.h"

/// Publish the outputs that are free for the program.
void ListSmartDacDigitalOutputs(const DriverCall& call, const SmartDacDeviceInfo& settings);
void ListSmartDacAnalogOutputs(const DriverCall& call, const SmartDacDeviceInfo& settings);

/// Switches relays, and writes currents, communication channels and PID loops.
class SmartDacOutputWriter : public OutputCommandWriter {
private:
    QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) override;
};
