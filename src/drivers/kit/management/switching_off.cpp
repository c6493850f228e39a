#include "drivers/kit/management/switching_off.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/prompts.h"
#include "common/time/waits.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr double SwitchSeconds = 10;

constexpr char OutputsStayOn[] = "These outputs go or move, and could not be switched off:\n\n%s\n\n"
                                 "Change the device anyway?";

/// Those that could not be switched off.
QStringList SwitchOff(int deviceIndex, const QStringList& outputs)
{
    // An "off" may not have reached the device yet.
    const QStringList leftOn = DigitalOutputsLeftOn();
    QStringList on;
    for (const QString& name : outputs) {
        if ((IsDigitalOutputSet(name) || leftOn.contains(name)) && SetDigitalOutputByName(name, false, true))
            on += name;
    }
    if (on.isEmpty())
        return {};
    const DeviceInterfaceData& device = GetDevice(deviceIndex);
    DoLongWork("Switching outputs off...", BusyFlag::NoCancel, [&](const WorkReport&) {
        SetDigitalOutputs(deviceIndex);
        WaitUntil([&device] { return device.measurementHold == OutputState::None; }, SwitchSeconds);
    });
    const QStringList stillOn = DigitalOutputsLeftOn();
    on.removeIf([&stillOn](const QString& name) { return !stillOn.contains(name); });
    return on;
}

} // namespace

QStringList DigitalOutputsOf(int deviceIndex)
{
    QStringList names;
    for (const DigitalOutputInfo& output : DigitalOutputList()) {
        if (output.deviceIndex == deviceIndex && IsOffered(output))
            names += output.name;
    }
    return names;
}

bool SwitchOutputsOff(int deviceIndex, const QStringList& outputs)
{
    const QStringList on = SwitchOff(deviceIndex, outputs);
    if (!on.isEmpty() && AskQuestion(Format(OutputsStayOn, on.join('\n'))) != REQ_CONFIRMED)
        return false;
    ForgetDigitalOutputs(outputs);
    return true;
}
