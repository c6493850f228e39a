#pragma once

// A thermometer gets two bytes, its station and a command, and answers with a number whose high byte comes first. It
// sends no checksum.

#include <QByteArray>

#include <optional>

/// The temperatures have 1, 2 and 3.
enum class CTCommand : int {
    SerialNumber = 0x0E,
    Firmware = 0x0F,
};

inline constexpr int CTTemperatureSize = 2;

QByteArray MakeCTRequest(int station, CTCommand command);
float DecodeCTTemperature(QByteArrayView answer);
/// Asks the open device, and waits.
std::optional<int> AskCTSerialNumber(int index);

struct CTIdentity {
    int firmware = 0;
    int serialNumber = 0;
};

/// Opens the device. Nothing when it doesn't answer.
std::optional<CTIdentity> ReadCTIdentity(int index);
