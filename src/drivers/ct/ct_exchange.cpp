#include "drivers/ct/ct_exchange.h"

#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr int FirstStationByte = 0xB0;
constexpr int SerialNumberSize = 3;
constexpr int FirmwareSize = 2;

int DecodeNumber(QByteArrayView bytes)
{
    constexpr int ByteBits = 8;
    int number = 0;
    for (const char byte : bytes)
        number = (number << ByteBits) | static_cast<std::uint8_t>(byte);
    return number;
}

std::optional<int> Ask(int index, CTCommand command, int size)
{
    FlushDeviceInput(index);
    WriteDeviceBytes(index, MakeCTRequest(GetDevice(index).secAddress, command), true);
    const std::optional<QByteArray> answer = ReadDeviceExactly(index, size);
    return answer ? std::optional(DecodeNumber(*answer)) : std::nullopt;
}

} // namespace

QByteArray MakeCTRequest(int station, CTCommand command)
{
    // A higher one would wrap to that of another station.
    if (station < 0 || station > UINT8_MAX - FirstStationByte)
        return {};
    return QByteArray().append(static_cast<char>(FirstStationByte + station)).append(static_cast<char>(command));
}

float DecodeCTTemperature(QByteArrayView answer)
{
    constexpr int Offset = 1000;
    constexpr float TenthsPerDegree = 10;
    return static_cast<float>(DecodeNumber(answer) - Offset) / TenthsPerDegree;
}

std::optional<int> AskCTSerialNumber(int index)
{
    return Ask(index, CTCommand::SerialNumber, SerialNumberSize);
}

std::optional<CTIdentity> ReadCTIdentity(int index)
{
    const OpenedDevice opened(index);
    const std::optional<int> serial = opened ? AskCTSerialNumber(index) : std::nullopt;
    const std::optional<int> firmware = serial ? Ask(index, CTCommand::Firmware, FirmwareSize) : std::nullopt;
    return firmware ? std::optional(CTIdentity{*firmware, *serial}) : std::nullopt;
}
