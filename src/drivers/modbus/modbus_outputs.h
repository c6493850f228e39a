#pragma once

#include "drivers/kit/driver.h"
#include "drivers/kit/output_jobs.h"
#include "drivers/modbus/modbus_exchange.h"
#include "drivers/modbus/modbus_settings.h"

// These wait for the device, which must be open.
void WriteModbusPresets(int deviceIndex, const ModbusSettings& settings);
enum class CoilSelection {
    All,
    AfterReconnection
};
void WriteModbusCoilList(int deviceIndex, const ModbusSettings& settings, const QString& list,
                         CoilSelection selection = CoilSelection::All);

/// Takes the next outputs out of a job: one coil, or as many values as lie in
/// adjoining registers. Nothing when none is left.
std::optional<ModbusExchange> TakeModbusOutputFrame(int deviceIndex, const ModbusSettings& settings,
                                                    DeviceOutputInfo& job);
