#pragma once

// The server's side of Modbus TCP: functions 1 to 4, 6, 15 and 16. Any thread.

#include "features/external_control/ecs_units.h"

/// So many bytes tell a Modbus frame from a text.
inline constexpr int ModbusMarkLength = 4;

/// Its protocol id is 0.
bool BeginsModbusFrame(QByteArrayView input);
/// Of the frame at the start of the input; nothing while its header is incomplete.
std::optional<int> ModbusFrameLength(QByteArrayView input);

struct EcsModbusAnswer {
    QByteArray frame = {};   ///< empty for a frame too short to be a request
    QString scriptText = {}; ///< of a write that was carried out
};

EcsModbusAnswer ServeEcsModbusFrame(EcsUnits& units, QByteArrayView frame);
