#pragma once

#include "drivers/kit/recorder/output_commands.h"

struct MWDeviceConfig;

// The outputs of the unit that are set to be driven by communication.
void RegisterMWDigitalOutputs(const DriverCall& call, const MWDeviceConfig& settings);
void RegisterMWAnalogOutputs(const DriverCall& call, const MWDeviceConfig& settings);

class MWOutputWriter : public OutputCommandWriter {
protected:
    QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) override;
    /// "E1 002" comes for a value that the output has already.
    bool IsAcceptance(QByteArrayView line) override { return line.startsWith("E0") || line.startsWith("E1 002"); }
};
