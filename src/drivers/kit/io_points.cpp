#include "drivers/kit/io_points.h"

#include "common/format.h"
#include "engine/devices/table/device_table.h"

namespace {

template <class Entry>
Entry MakePoint(int deviceIndex, const QString& ownName)
{
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    Entry entry;
    entry.name = Format("%s: %s", device.name, ownName);
    entry.type = device.type;
    entry.specifier = device.specifier;
    entry.deviceIndex = deviceIndex;
    return entry;
}

} // namespace

DigitalInputInfo MakeDigitalInput(int deviceIndex, int inputNumber)
{
    auto input = MakePoint<DigitalInputInfo>(deviceIndex, Format("DI%d", inputNumber + 1));
    input.inputNumber = inputNumber;
    return input;
}

DigitalOutputInfo MakeDigitalOutput(int deviceIndex, int outputNumber)
{
    auto output = MakePoint<DigitalOutputInfo>(deviceIndex, Format("DO%d", outputNumber + 1));
    output.outputNumber = outputNumber;
    return output;
}

AnalogOutputInfo MakeAnalogOutput(int deviceIndex, int outputNumber, const QString& channelText)
{
    auto output = MakePoint<AnalogOutputInfo>(deviceIndex, channelText);
    output.outputNumber = outputNumber;
    return output;
}
