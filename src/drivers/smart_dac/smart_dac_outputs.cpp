#include "drivers/smart_dac/smart_dac_outputs.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/io_points.h"

#include <cmath>

namespace {

constexpr int RelaysPerCommand = 32;
constexpr double MicroamperesPerMilliampere = 1000;
constexpr int LeastLoopCurrent = 4000;
constexpr int MostCurrent = 20000;
constexpr int TenthsOfPercent = 10;
constexpr int MostPercent = 200;
constexpr int LeastManualOutput = -50;
constexpr int MostManualOutput = 1050;

enum class AnalogKind : int {
    Current = 0,
    Communication = 1,
    ManualOutput = 2,
    SetPoint = 3,
    TargetSetPoint = 4,
};

void AddOutput(const DriverCall& call, AnalogKind kind, int number, const QString& channel)
{
    AnalogOutputInfo output = MakeAnalogOutput(call.index, number, channel);
    output.outputKind = static_cast<int>(kind);
    AddAnalogOutput(output);
    ++call.own.analogOutputCount;
}

QByteArray RelayCommand(const SmartDacDeviceInfo& settings, DeviceOutputInfo& job)
{
    QByteArrayList relays;
    while (relays.size() < RelaysPerCommand) {
        const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job);
        if (!output)
            break;
        ++job.position;
        if (output->outputNumber < settings.manualDigitalOutputs.size())
            relays +=
                FormatBytes("%s-%s", settings.manualDigitalOutputs[output->outputNumber], output->on ? "ON" : "OFF");
    }
    return relays.isEmpty() ? QByteArray() : "OCmdRelay," + relays.join(':');
}

QByteArray CurrentCommand(const SmartDacDeviceInfo& settings, int number, float milliamperes)
{
    if (number >= settings.manualAnalogOutputs.size())
        return {};
    const bool beginsAtFour =
        number < std::ssize(settings.beginsAtFourMilliamperes) && settings.beginsAtFourMilliamperes[number];
    const int current = TruncateToInt(std::round(milliamperes * MicroamperesPerMilliampere));
    return FormatBytes("OCmdAO,%s,%d", settings.manualAnalogOutputs[number],
                       std::clamp(current, beginsAtFour ? LeastLoopCurrent : 0, MostCurrent));
}

/// Empty for an output that the recorder no longer has.
QByteArray AnalogCommand(const SmartDacDeviceInfo& settings, const AnalogOutputItem& item)
{
    const auto kind = static_cast<AnalogKind>(item.outputKind);
    if (item.outputNumber < 0 || kind == AnalogKind::Current)
        return item.outputNumber < 0 ? QByteArray() : CurrentCommand(settings, item.outputNumber, item.value);
    if (kind == AnalogKind::Communication)
        return FormatBytes("OCommCh,C%03d,%g", item.outputNumber + 1, item.value);
    if (item.outputNumber >= std::ssize(settings.pidLoops))
        return {};
    const int loop = settings.pidLoops[item.outputNumber];
    if (kind == AnalogKind::ManualOutput) {
        const int percent = std::clamp(TruncateToInt(item.value), -MostPercent, MostPercent);
        return FormatBytes("OCtrlMO,L%03d,0,%d", loop,
                           std::clamp(percent * TenthsOfPercent, LeastManualOutput, MostManualOutput));
    }
    return FormatBytes(kind == AnalogKind::SetPoint ? "OCtrlSP,L%03d,%g" : "OCtrlTSP,L%03d,%g", loop, item.value);
}

} // namespace

void ListSmartDacDigitalOutputs(const DriverCall& call, const SmartDacDeviceInfo& settings)
{
    for (int number = 0; number < settings.manualDigitalOutputs.size(); ++number) {
        DigitalOutputInfo output = MakeDigitalOutput(call.index, number);
        output.name = Format("%s: DO%s", call.device.name, settings.manualDigitalOutputs[number]);
        RegisterDigitalOutput(output);
    }
}

void ListSmartDacAnalogOutputs(const DriverCall& call, const SmartDacDeviceInfo& settings)
{
    call.own.analogOutputCount = 0;
    for (int number = 0; number < settings.manualAnalogOutputs.size(); ++number)
        AddOutput(call, AnalogKind::Current, number, "AO" + settings.manualAnalogOutputs[number]);
    for (int number = 0; number < settings.communicationChannels; ++number)
        AddOutput(call, AnalogKind::Communication, number, Format("C%03d", number + 1));
    for (const auto& [kind, name] : {std::pair(AnalogKind::ManualOutput, "MO"),
                                     {AnalogKind::SetPoint, "SP"},
                                     {AnalogKind::TargetSetPoint, "TSP"}}) {
        for (int number = 0; number < std::ssize(settings.pidLoops); ++number)
            AddOutput(call, kind, number, Format("%s-L%03d", name, settings.pidLoops[number]));
    }
}

QByteArray SmartDacOutputWriter::TakeCommand(const DriverCall& call, DeviceOutputInfo& job)
{
    const SmartDacDeviceInfo& settings = DriverWithSettings<SmartDacDeviceInfo>::SettingsOf(call.own);
    if (job.kind == DeviceOutputInfo::Kind::Digital)
        return RelayCommand(settings, job);
    while (const AnalogOutputItem* item = CurrentAnalogItem(job)) {
        const QByteArray command = AnalogCommand(settings, *item);
        if (!command.isEmpty()) {
            ++job.position;
            return command;
        }
        // Taken out, so that it does not count as sent.
        job.analog.erase(job.analog.begin() + job.position);
    }
    return {};
}
