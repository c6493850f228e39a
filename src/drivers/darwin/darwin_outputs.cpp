#include "drivers/darwin/darwin_outputs.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "drivers/kit/io_points.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_types.h"

#include <cmath>

namespace {

constexpr int LongestCommand = 400;
constexpr int MostValues = 10;
constexpr int RelaysPerSlot = 10;
constexpr int SlotsPerUnit = 10;

void ListRelays(const DriverCall& call, const DarwinSystemInfo::Modules& modules, int unit, int slotCount)
{
    for (int slot = 0; slot < slotCount; ++slot) {
        const DarwinModule& module = DarwinModuleOf(modules[slot]);
        for (int relay = 1; module.kind == DarwinModuleKind::Relays && relay <= module.channels; ++relay) {
            const int number = unit * DarwinSystemInfo::NumbersPerUnit + slot * RelaysPerSlot + relay;
            DigitalOutputInfo output = MakeDigitalOutput(call.index, number);
            output.name = Format("%s: R%s", call.device.name, DarwinOutputName(number));
            RegisterDigitalOutput(output);
        }
    }
}

/// The module of a relay, as "VD" names it: "I2" is the third slot of the main unit.
int ModuleNumberOf(const DigitalOutputInfo& relay)
{
    return (relay.outputNumber - 1) / RelaysPerSlot;
}

QByteArray MakeRelayCommand(int module, int states)
{
    const int unit = module / SlotsPerUnit;
    return FormatBytes("VD%c%d1,SET,%04x", unit == DarwinSystemInfo::MainUnitNumber ? 'I' : '0' + unit,
                       module % SlotsPerUnit, states);
}

void Append(QByteArray& command, const QByteArray& part)
{
    command += (command.isEmpty() ? "" : ";") + part;
}

QByteArray TakeRelays(DeviceOutputInfo& job)
{
    const auto list = DigitalOutputList();
    const auto relay = [&] { return list.Find(job.digital.first + job.position); };
    QByteArray command;
    while (job.position < job.digital.count && relay() && command.size() < LongestCommand) {
        const int module = ModuleNumberOf(*relay());
        int states = 0;
        bool isDue = false;
        for (; job.position < job.digital.count && relay() && ModuleNumberOf(*relay()) == module; ++job.position) {
            if (TestBit(job.digital.states, job.position))
                states |= 1 << (relay()->outputNumber - 1) % RelaysPerSlot;
            isDue |= TestBit(job.digital.setMask, job.position);
        }
        if (isDue)
            Append(command, MakeRelayCommand(module, states));
    }
    return command;
}

QByteArray TakeValues(DeviceOutputInfo& job)
{
    QByteArray command;
    for (int count = 0; count < MostValues; ++count) {
        const AnalogOutputItem* const item = CurrentAnalogItem(job);
        if (!item)
            break;
        Append(command, FormatBytes("CMC%02d,%d", item->outputNumber + 1, TruncateToInt(std::round(item->value))));
        ++job.position;
    }
    return command;
}

} // namespace

DeviceStatus ListDarwinRelays(const DriverCall& call, const DarwinSystemInfo& system)
{
    if (!call.device.active || call.device.type != DeviceType::DA100)
        return DEV_STATUS_CONTINUE;
    if (system.expandable)
        ListRelays(call, system.mainUnitModules, DarwinSystemInfo::MainUnitNumber, system.mainUnitSoftwareRelays);
    for (const DarwinSystemInfo::Subunit& unit : system.Subunits())
        ListRelays(call, unit.modules, unit.number, unit.softwareRelays);
    return DEV_STATUS_CONTINUE;
}

DeviceStatus ListDarwinAnalogOutputs(const DriverCall& call, const DarwinSystemInfo& system)
{
    call.own.analogOutputCount = 0;
    if (!call.device.active || !IsAnyTypeOf(call.device.type, {DeviceType::DA100, DeviceType::DC100}))
        return DEV_STATUS_CONTINUE;
    // An output of the system follows each of the first values.
    const std::vector<int> followers = system.UsedAnalogOutputs();
    for (int output = 0; output < system.MathChannels(); ++output) {
        const QString name =
            output < std::ssize(followers) ? 'A' + DarwinOutputName(followers[output]) : Format("C%02d", output + 1);
        AddAnalogOutput(MakeAnalogOutput(call.index, output, name));
        ++call.own.analogOutputCount;
    }
    return DEV_STATUS_CONTINUE;
}

QByteArray DarwinOutputWriter::TakeCommand(const DriverCall&, DeviceOutputInfo& job)
{
    return job.kind == DeviceOutputInfo::Kind::Analog ? TakeValues(job) : TakeRelays(job);
}
