#pragma once

// Entries for the program-wide I/O lists, named as users know them, for a driver to complete and register.

#include "drivers/kit/driver_call.h"
#include "engine/devices/io_lists/io_lists.h"

/// "TESTDRV - 1: DI1" for input number 0.
DigitalInputInfo MakeDigitalInput(int deviceIndex, int inputNumber);
/// "MODBUS - 1: DO1" for output number 0.
DigitalOutputInfo MakeDigitalOutput(int deviceIndex, int outputNumber);
/// "MODBUS - 1: " and the channel text.
AnalogOutputInfo MakeAnalogOutput(int deviceIndex, int outputNumber, const QString& channelText);

// For a driver whose digital outputs are its analog ones under another name.
/// Registers "MQTT - 1: 1" and so on.
void RegisterDigitalTwins(int deviceIndex, int count);
/// Makes the values 0 and 1 that `DEV_CMD_SET_DIGITAL_OUTPUTS` asks for pending there. False when there are none.
bool SwitchAnalogTwins(const DriverCall& call);

/// The answer to `DEV_CMD_READ_DIGITAL_INPUTS` of a driver whose inputs are channels: reads them now if that is asked
/// for or the device runs by itself, otherwise leaves it to the poll of a measurement.
DeviceStatus ReadInputsOfChannels(const DriverCall& call);
