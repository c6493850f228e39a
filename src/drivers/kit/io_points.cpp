#include "drivers/kit/io_points.h"

#include "common/format.h"
#include "common/system/measurement_rest.h"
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

bool SwitchAnalogTwin(int deviceIndex, int outputNumber, bool on)
{
    for (AnalogOutputInfo& output : AnalogOutputList()) {
        if (output.deviceIndex == deviceIndex && output.outputNumber == outputNumber) {
            output.value = on;
            output.status = ValueStatus::Valid;
            output.rawValue = 0;
            output.pending = true;
            return true;
        }
    }
    return false;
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

void RegisterDigitalTwins(int deviceIndex, int count)
{
    for (int number = 0; number < count; ++number) {
        auto output = MakePoint<DigitalOutputInfo>(deviceIndex, QString::number(number + 1));
        output.outputNumber = number;
        RegisterDigitalOutput(std::move(output));
    }
}

bool SwitchAnalogTwins(const DriverCall& call)
{
    const DigitalOutputGroup& group = call.block.outputs;
    const auto outputs = DigitalOutputList();
    bool switched = false;
    for (int position = 0; position < group.count; ++position) {
        const DigitalOutputInfo* output = outputs.Find(group.first + position);
        if (output && output->deviceIndex == call.index && TestBit(group.setMask, position))
            switched |= SwitchAnalogTwin(call.index, output->outputNumber, TestBit(group.states, position));
    }
    return switched;
}

DeviceStatus ReadInputsOfChannels(const DriverCall& call)
{
    const bool isIdle = call.device.inUse && !call.device.pollStart;
    const bool runsByItself = call.device.autoRun.autoRunMode != AutoRunMode::Off;
    if (call.block.parameter != 0 || (isIdle && runsByItself)) {
        UpdateDeviceInputValues(call.index);
    } else {
        call.own.inputReadRequested = isIdle;
        WakeMeasurement();
    }
    return DEV_STATUS_CONTINUE;
}
