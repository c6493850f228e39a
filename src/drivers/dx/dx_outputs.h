#pragma once

// The recorder's communication inputs, which the program writes as its outputs.

#include "drivers/kit/recorder/output_commands.h"

DeviceStatus DXGetDigitalOutputNames(const DriverCall& call);
DeviceStatus DXGetAnalogOutputNames(const DriverCall& call);

/// Writes the outputs of a job together, as far as a command has room.
class DXOutputWriter : public OutputCommandWriter {
protected:
    QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) override;
};

/// The answer to `DEV_CMD_ALARM_ACK`.
DeviceStatus DXAcknowledgeAlarms(const DriverCall& call);
