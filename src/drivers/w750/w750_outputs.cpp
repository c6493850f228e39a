#include "drivers/w750/w750_outputs.h"

#include "common/format.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/output_jobs.h"
#include "drivers/w750/w750_markers.h"
#include "drivers/w750/w750_transport.h"
#include "drivers/w750/w750_values.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"

#include <QtEndian>

namespace {

/// The values of `outputKind`.
enum OutputKind : int {
    ModuleOutput = 0,
    CounterOutput = 1,
    MarkerOutput = 2
};

constexpr int BitsPerRegister = 16;
constexpr int RegisterSize = 2;
constexpr int RegisterLimit = 0x10000;
constexpr int RegistersPerFloat = 2;
constexpr int OutputsPerCounter = 2;

ModbusExchange WriteRun(int deviceIndex, int start, QByteArrayView data)
{
    return ModbusExchange::WriteRegisters(ModbusFraming::Of(deviceIndex), 0, start, data, true);
}

// Digital outputs

void AddDigitalOutputs(const DriverCall& call, const char* prefix, OutputKind kind, int count)
{
    for (int number = 0; number < count; ++number) {
        DigitalOutputInfo output = MakeDigitalOutput(call.index, number);
        output.name = Format("%s: %s%d", call.device.name, prefix, number + 1);
        output.outputKind = kind;
        RegisterDigitalOutput(std::move(output));
    }
}

int CounterOutputCount(const W750DeviceInfo& settings)
{
    return OutputsPerCounter * static_cast<int>(std::ranges::count(settings.modules, W750Module::FrequencyCounter,
                                                                   &W750ModuleInfo::identifier));
}

/// Its place among the bits that lie in registers of their own. Only the QORN program has the counters' outputs there.
std::optional<int> PackedBit(const W750DeviceInfo& settings, int kind, int number)
{
    if (kind == ModuleOutput)
        return number;
    if (kind == CounterOutput && settings.isQorn)
        return settings.digitalOutputCount + number;
    return std::nullopt;
}

/// The states of all packed outputs of the device: those that the job wants, and for the rest of a register the present
/// ones.
QByteArray PackedStates(int deviceIndex, const W750DeviceInfo& settings, const DigitalOutputGroup& job)
{
    const int bits = settings.digitalOutputCount + CounterOutputCount(settings);
    std::vector<quint16> registers((bits + BitsPerRegister - 1) / BitsPerRegister);
    const auto list = DigitalOutputList();
    const BitBuffer present = DigitalOutputStates();
    for (const DigitalOutputInfo& output : list) {
        const std::optional<int> bit = PackedBit(settings, output.outputKind, output.outputNumber);
        if (output.deviceIndex != deviceIndex || !output.present || !bit || *bit >= bits)
            continue;
        const int position = output.listIndex - job.first;
        const bool isInJob = position >= 0 && position < job.count;
        if (isInJob ? TestBit(job.states, position) : TestBit(present, output.listIndex))
            registers[*bit / BitsPerRegister] |= 1U << *bit % BitsPerRegister;
    }
    QByteArray bytes(std::ssize(registers) * RegisterSize, '\0');
    qToBigEndian<quint16>(registers.data(), std::ssize(registers), bytes.data());
    return bytes;
}

ModbusExchange TakePackedOutputs(int deviceIndex, const W750DeviceInfo& settings, DeviceOutputInfo& job, int bit)
{
    const int first = bit / BitsPerRegister;
    int last = first;
    for (; const std::optional<DigitalSwitch> next = CurrentDigitalSwitch(job); ++job.position) {
        const std::optional<int> nextBit = PackedBit(settings, next->outputKind, next->outputNumber);
        if (!nextBit || *nextBit / BitsPerRegister < last ||
            *nextBit / BitsPerRegister - first >= ModbusExchange::MaxWriteRegisters)
            break;
        last = *nextBit / BitsPerRegister;
    }
    const int area = settings.isQorn ? settings.outputAreaRegister2 : W750OutputImageRegister + settings.outputWords;
    const QByteArray states = PackedStates(deviceIndex, settings, job.digital);
    return WriteRun(deviceIndex, area + first, states.mid(first * RegisterSize, (last - first + 1) * RegisterSize));
}

ModbusExchange TakeMarkerOutputs(int deviceIndex, const W750DeviceInfo& settings, DeviceOutputInfo& job, int first)
{
    QByteArray run;
    int marker = first;
    for (; const std::optional<DigitalSwitch> next = CurrentDigitalSwitch(job); ++job.position, ++marker) {
        const bool hasRoom = run.size() / RegisterSize + RegistersPerFloat <= ModbusExchange::MaxWriteRegisters;
        if (next->outputKind != MarkerOutput || next->outputNumber != marker || !hasRoom)
            break;
        run += EncodeW750Float(next->on ? 1.0F : 0.0F);
    }
    return WriteRun(deviceIndex, settings.outputMarkerRegister + RegistersPerFloat * first, run);
}

std::optional<ModbusExchange> TakeDigitalFrame(int deviceIndex, const W750DeviceInfo& settings, DeviceOutputInfo& job)
{
    for (; const std::optional<DigitalSwitch> next = CurrentDigitalSwitch(job); ++job.position) {
        if (next->outputKind == MarkerOutput)
            return TakeMarkerOutputs(deviceIndex, settings, job, next->outputNumber);
        if (const std::optional<int> bit = PackedBit(settings, next->outputKind, next->outputNumber))
            return TakePackedOutputs(deviceIndex, settings, job, *bit);
    }
    return std::nullopt;
}

// Analog outputs

struct RegisterValue {
    int start = 0;
    QByteArray bytes;
};

std::optional<RegisterValue> EncodeAnalogOutput(const W750DeviceInfo& settings, const AnalogOutputItem& item)
{
    if (item.outputKind == MarkerOutput)
        return RegisterValue{settings.outputMarkerRegister + RegistersPerFloat * item.outputNumber,
                             EncodeW750Float(item.value)};
    if (settings.isQorn)
        return RegisterValue{settings.outputAreaRegister + RegistersPerFloat * item.outputNumber,
                             EncodeW750Float(item.value)};
    int channel = item.outputNumber;
    for (const W750ModuleInfo& module : settings.modules) {
        if (module.kind != W750_KIND_ANALOG_OUTPUT)
            continue;
        if (channel < module.channelCount) {
            QByteArray bytes(RegisterSize, '\0');
            qToBigEndian(EncodeW750ModuleOutput(module, channel, item.value), bytes.data());
            return RegisterValue{W750OutputImageRegister + module.outputOffset + channel, bytes};
        }
        channel -= module.channelCount;
    }
    return std::nullopt;
}

std::optional<ModbusExchange> TakeAnalogFrame(int deviceIndex, const W750DeviceInfo& settings, DeviceOutputInfo& job)
{
    RegisterValue run;
    for (; const AnalogOutputItem* item = CurrentAnalogItem(job); ++job.position) {
        const std::optional<RegisterValue> next = EncodeAnalogOutput(settings, *item);
        if (!next)
            continue;
        if (run.bytes.isEmpty())
            run.start = next->start;
        const qsizetype registers = run.bytes.size() / RegisterSize;
        if (next->start != run.start + registers || registers + RegistersPerFloat > ModbusExchange::MaxWriteRegisters)
            break;
        run.bytes += next->bytes;
    }
    return run.bytes.isEmpty() ? std::nullopt : std::optional(WriteRun(deviceIndex, run.start, run.bytes));
}

/// How a module reads the number that is written to it.
struct OutputScale {
    float offset = 0;
    float divisor = 1;
    float low = -10;
    float high = 10;
    double factor = 3276.7;
};

OutputScale ScaleOf(const W750ModuleInfo& module, int channel)
{
    constexpr std::array Ranges{OutputScale{0, 1, 0, 20, 3276.75}, OutputScale{4, 1, 0, 16, 4095.9375},
                                OutputScale{6, 1, 0, 12, 5461.25}};
    switch (module.identifier) {
    case W750Module::RangedAnalogOutput:
        return Ranges.at(std::clamp(module.option.at(channel % 2), 0, 2));
    case 554:
    case 555:
        return {.offset = 4, .divisor = 1.6F, .low = 0};
    case 552:
    case 553:
    case 585:
        return {.divisor = 2};
    default:
        return {};
    }
}

} // namespace

void ListW750DigitalOutputs(const DriverCall& call, const W750DeviceInfo& settings)
{
    AddDigitalOutputs(call, "DO", ModuleOutput, settings.digitalOutputCount);
    AddDigitalOutputs(call, "CO", CounterOutput, CounterOutputCount(settings));
    for (int marker = 0; marker < std::ssize(settings.outputMarkerKinds); ++marker) {
        if (settings.outputMarkerKinds[marker] != W750OutputMarkerKind::Digital)
            continue;
        DigitalOutputInfo output = MakeDigitalOutput(call.index, marker);
        output.name = Format("%s: M%d", call.device.name, marker + 1);
        output.outputKind = MarkerOutput;
        RegisterDigitalOutput(std::move(output));
    }
}

void ListW750AnalogOutputs(const DriverCall& call, const W750DeviceInfo& settings)
{
    int count = 0;
    for (const W750ModuleInfo& module : settings.modules) {
        for (int channel = 0; module.kind == W750_KIND_ANALOG_OUTPUT && channel < module.channelCount; ++channel) {
            AddAnalogOutput(MakeAnalogOutput(call.index, count, Format("AO%d", count + 1)));
            ++count;
        }
    }
    for (int marker = 0; marker < std::ssize(settings.outputMarkerKinds); ++marker) {
        if (settings.outputMarkerKinds[marker] != W750OutputMarkerKind::Analog)
            continue;
        AnalogOutputInfo output = MakeAnalogOutput(call.index, marker, Format("M%d", marker + 1));
        output.outputKind = MarkerOutput;
        AddAnalogOutput(std::move(output));
        ++count;
    }
    call.own.analogOutputCount = count;
}

QString UnreachableW750Output(const W750DeviceInfo& settings, const DigitalOutputGroup& wanted)
{
    const auto list = DigitalOutputList();
    for (int position = 0; !settings.isQorn && position < wanted.count; ++position) {
        const DigitalOutputInfo* const output = list.Find(wanted.first + position);
        if (output && output->outputKind == CounterOutput && TestBit(wanted.setMask, position) &&
            TestBit(wanted.states, position))
            return output->name;
    }
    return {};
}

std::optional<ModbusExchange> TakeW750OutputFrame(int deviceIndex, const W750DeviceInfo& settings,
                                                  DeviceOutputInfo& job)
{
    return job.kind == DeviceOutputInfo::Kind::Digital ? TakeDigitalFrame(deviceIndex, settings, job)
                                                       : TakeAnalogFrame(deviceIndex, settings, job);
}

std::uint16_t EncodeW750ModuleOutput(const W750ModuleInfo& module, int channel, float value)
{
    const OutputScale scale = ScaleOf(module, channel);
    const float adjusted = std::clamp((value - scale.offset) / scale.divisor, scale.low, scale.high);
    return static_cast<std::uint16_t>(static_cast<int>(adjusted * scale.factor));
}

bool WriteOutputMarkers(int index, const W750DeviceInfo& settings, std::span<const QORNMarker> markers)
{
    while (!markers.empty()) {
        QByteArray run;
        const int first = markers.front().number;
        for (int next = first; !markers.empty() && markers.front().number == next; ++next) {
            run += EncodeW750Float(markers.front().value);
            markers = markers.subspan(1);
        }
        const int start = settings.outputMarkerRegister + RegistersPerFloat * first;
        if (start + run.size() / RegisterSize > RegisterLimit || !W750WriteRegisters(index, run, start))
            return false;
    }
    return true;
}
