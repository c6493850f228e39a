#include "drivers/metis/metis_exchange.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr int LongestAnswer = 200;
constexpr int MillisecondsPerSecond = 1000;
constexpr double TenthsPerDegree = 10;
constexpr double DensitySteps = 1000;
constexpr int HighestDensity = 12000;

ValueStatus StatusOfTemperature(int answer)
{
    switch (answer) {
    case 77770:
    case 99990:
        return ValueStatus::Error;
    case 88881:
        return ValueStatus::Overflow;
    default:
        return ValueStatus::Valid;
    }
}

} // namespace

QByteArray MakeMetisCommand(int station, QByteArrayView letters)
{
    return FormatBytes("%02d", station).append(letters).append('\r');
}

std::optional<QByteArray> AskMetis(int index, QByteArrayView letters)
{
    SleepMilliseconds(static_cast<int>(MetisRest * MillisecondsPerSecond));
    FlushDeviceInput(index);
    StringToDevice(index, MakeMetisCommand(GetDevice(index).secAddress, letters));
    if (const std::optional<QByteArray> answer = StringFromDevice(index, LongestAnswer))
        return answer->trimmed();
    // One that comes late must not be taken for the next.
    DrainDeviceInput(index);
    return std::nullopt;
}

DeviceScanValue DecodeMetisValue(MetisValueKind kind, QByteArrayView answer)
{
    bool isNumber = false;
    const int number = answer.trimmed().toByteArray().toInt(&isNumber);
    if (!isNumber)
        return {};
    switch (kind) {
    case MetisValueKind::Temperature:
        return {StatusOfTemperature(number), static_cast<float>(number / TenthsPerDegree)};
    case MetisValueKind::Density:
        if (number > HighestDensity)
            return {ValueStatus::Error, 0};
        return {ValueStatus::Valid, static_cast<float>(number / DensitySteps)};
    case MetisValueKind::Number:
        break;
    }
    return {ValueStatus::Valid, static_cast<float>(number)};
}

std::optional<MetisIdentity> ReadMetisIdentity(int index)
{
    constexpr int Revisions = 10000;
    SetDevicePortMode(index, '\r');
    const OpenedDevice opened(index);
    const std::optional<QByteArray> version = opened ? AskMetis(index, "ve") : std::nullopt;
    const std::optional<QByteArray> serial = version ? AskMetis(index, "sn") : std::nullopt;
    if (!serial)
        return std::nullopt;
    const int number = version->toInt();
    return MetisIdentity{number / Revisions, number % Revisions, serial->toInt()};
}
