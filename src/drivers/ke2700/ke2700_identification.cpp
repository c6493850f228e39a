#include "drivers/ke2700/ke2700_identification.h"

#include "drivers/cards/texts.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/texts.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int LongestIdentification = 80;
constexpr char CarriageReturn = '\r';

const char* ModelOf(DeviceType type)
{
    return type == DeviceType::KE2701 ? "2701" : type == DeviceType::KE2750 ? "2750" : "2700";
}

std::optional<QByteArray> Identify(int index)
{
    StringToDevice(index, "*IDN?\r\n");
    return StringFromDevice(index, LongestIdentification);
}

/// For an instrument whose lines never seemed to end.
bool EndsLinesWithCarriageReturn(int index)
{
    StringToDevice(index, "*IDN?\r\n");
    std::array<std::uint8_t, LongestIdentification> received{};
    ReadDeviceBytes(index, received);
    const QByteArray text = QByteArray(reinterpret_cast<const char*>(received.data()), received.size()).toUpper();
    return text.contains("KEITHLEY") && text.contains(CarriageReturn);
}

bool Probe(const DriverCall& call)
{
    if (call.device.type == DeviceType::KE2701 && call.device.interfaceType == InterfaceType::COMPORT) {
        StringToDevice(call.index, ":SYSTEM:COMM:SER:TERM LF\r\n");
        StringToDevice(call.index, "SYSTem:COMM:SERIAL:PACE NONE\r\n");
    }
    StringToDevice(call.index, "SYSTem:TST:TYPE RTCL\r\n");
    std::optional<QByteArray> identification = Identify(call.index);
    if (!identification && EndsLinesWithCarriageReturn(call.index)) {
        SetDevicePortParameter(call.index, CarriageReturn);
        SetDevicePortMode(call.index, CarriageReturn);
    }
    if (!identification || !identification->contains(ModelOf(call.device.type))) {
        DrainDeviceInput(call.index);
        identification = Identify(call.index);
    }
    if (identification && !identification->contains(ModelOf(call.device.type)))
        SetLastDeviceError(LoadResourceText(text::WrongIdentification));
    return identification.has_value();
}

} // namespace

DeviceStatus KE2700TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&call] { return Probe(call); });
}
