#pragma once

#include "drivers/modbus/modbus_exchange.h"
#include "drivers/w750/w750_settings.h"
#include "engine/devices/io_lists/io_records.h"

struct DriverCall;

// The outputs of the modules, those of the frequency counters, and the markers of a controller that are outputs.
void ListW750DigitalOutputs(const DriverCall& call, const W750DeviceInfo& settings);
void ListW750AnalogOutputs(const DriverCall& call, const W750DeviceInfo& settings);

/// Takes the next run of outputs out of a job, for a `ModbusOutputWriter`.
std::optional<ModbusExchange> TakeW750OutputFrame(int deviceIndex, const W750DeviceInfo& settings,
                                                  DeviceOutputInfo& job);

/// The name of an output that is to be switched on and stays off: only the QORN program reaches those of the frequency
/// counters. Empty when there is none.
QString UnreachableW750Output(const W750DeviceInfo& settings, const DigitalOutputGroup& wanted);

/// What a channel of an analog output module is to be set to, in its unit, as the module takes it.
std::uint16_t EncodeW750ModuleOutput(const W750ModuleInfo& module, int channel, float value);
