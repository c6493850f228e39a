#pragma once

// Between the registers of a device and the values of its channels.

#include "drivers/modbus/modbus_exchange.h"
#include "drivers/modbus/modbus_settings.h"

#include <span>

/// Entries of the read list that follow each other in the device, and so are read by one request.
struct ModbusBlock {
    ModbusObject start;
    int firstEntry = 0;
    int entryCount = 0;
    int quantity = 0; ///< registers or bits
};

/// Each block can be read `repeats` times over by one request.
std::vector<ModbusBlock> MakeModbusBlocks(std::span<const ModbusChannelInfo> readList, int repeats);

/// `registers` holds at least those of the entry's format.
float DecodeModbusValue(const ModbusChannelInfo& entry, QByteArrayView registers, bool swapWords);

/// False for a number that the registers of an output cannot hold. They get the nearest one that they can.
bool FitsModbusOutput(const ModbusChannelInfo& entry, float value);
/// The registers of an output; none for a format that cannot be written.
QByteArray EncodeModbusValue(const ModbusChannelInfo& entry, float value, bool swapWords);
