#include "drivers/pyro_spot/pyro_spot_registers.h"

#include "common/format.h"
#include "drivers/modbus/modbus_exchange.h"
#include "platform/code_page.h"

#include <QtEndian>

#include <cmath>

namespace {

constexpr double StepsPerKelvin = 16;
constexpr double ZeroCelsius = 273.15;
constexpr double Thousandths = 1000;

// Holding registers.
constexpr int EmissivityRegister = 258;
constexpr int ResponseTimeRegister = 259;
constexpr int SootFactorRegister = 270;
constexpr int FirstResponseTime = 12;

// Input registers.
constexpr int SerialNumberRegister = 4;
constexpr int SerialNumberSize = 2;
constexpr int NameSize = 8;

int WordAt(QByteArrayView data, int position)
{
    return qFromBigEndian<quint16>(data.data() + 2 * position);
}

int InThousandths(float value)
{
    return static_cast<int>(std::lround(value * Thousandths));
}

} // namespace

float DecodePyroSpotValue(const PyroSpotChannel& channel, QByteArrayView data, int firstRegister)
{
    const int raw = WordAt(data, channel.inputRegister - firstRegister);
    return static_cast<float>(channel.unit == PyroSpotUnit::Celsius ? raw / StepsPerKelvin - ZeroCelsius
                                                                    : raw / Thousandths);
}

std::optional<PyroSpotIdentity> ReadPyroSpotIdentity(int index)
{
    constexpr int Count = SerialNumberSize + NameSize;
    const std::optional<QByteArray> data =
        ModbusReadRegisters(index, SerialNumberRegister, Count, ModbusFunction::ReadInputRegisters, Count);
    if (!data)
        return std::nullopt;
    const QByteArray name = data->mid(2 * SerialNumberSize);
    return PyroSpotIdentity{FromCodePage(name.first(qstrnlen(name, name.size()))),
                            Format("%d%04d", WordAt(*data, 0), WordAt(*data, 1))};
}

std::vector<PyroSpotSetting> ListPyroSpotSettings(const PyroSpotSettings& settings)
{
    std::vector<PyroSpotSetting> list = {
        {EmissivityRegister, InThousandths(settings.emissivity)},
        {ResponseTimeRegister, settings.responseTime == 0 ? 0 : settings.responseTime + FirstResponseTime}};
    if (settings.type == PyrometerType::TwoColour)
        list.push_back({SootFactorRegister, InThousandths(settings.sootFactor)});
    return list;
}
