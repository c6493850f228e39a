#pragma once

// The relays that the program switches, and the values that a system's analog outputs follow.

#include "drivers/darwin/darwin_system.h"
#include "drivers/kit/recorder/output_commands.h"

DeviceStatus ListDarwinRelays(const DriverCall& call, const DarwinSystemInfo& system);
DeviceStatus ListDarwinAnalogOutputs(const DriverCall& call, const DarwinSystemInfo& system);

/// Switches the relays of a module together, since the system takes them as one word.
class DarwinOutputWriter : public OutputCommandWriter {
protected:
    QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) override;
};
