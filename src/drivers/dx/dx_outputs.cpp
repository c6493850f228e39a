#include "drivers/dx/dx_outputs.h"

#include "common/busy.h"
#include "common/format.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/texts.h"
#include "engine/audit/audit_trail.h"

namespace {

constexpr int LongestCommand = 480;

/// Calls `add` with the number, from 0, and the name of each input of that use.
template <class Add>
void ForEachInput(const DriverCall& call, CommInputUse use, const Add& add)
{
    if (!call.device.active)
        return;
    const DXSettingsInfo& settings = DXDriver::SettingsOf(call.own);
    for (int input = 0; input < settings.commInputCount; ++input) {
        if (settings.commInputUse[input] == use)
            add(input, Format("CI%02d", input + 1));
    }
}

/// "CMC03,1"; empty behind the last.
QByteArray TakeSetting(DeviceOutputInfo& job)
{
    QByteArray setting;
    if (job.kind == DeviceOutputInfo::Kind::Analog) {
        if (const AnalogOutputItem* item = CurrentAnalogItem(job))
            setting = FormatBytes("CMC%02d,%g", item->outputNumber + 1, item->value);
    } else if (const std::optional<DigitalSwitch> output = CurrentDigitalSwitch(job)) {
        setting = FormatBytes("CMC%02d,%d", output->outputNumber + 1, output->on);
    }
    job.position += !setting.isEmpty();
    return setting;
}

} // namespace

DeviceStatus DXGetDigitalOutputNames(const DriverCall& call)
{
    ForEachInput(call, CommInputUse::DigitalOutput, [&call](int input, const QString& name) {
        DigitalOutputInfo output = MakeDigitalOutput(call.index, input);
        output.name = Format("%s: %s", call.device.name, name);
        RegisterDigitalOutput(output);
    });
    return DEV_STATUS_CONTINUE;
}

DeviceStatus DXGetAnalogOutputNames(const DriverCall& call)
{
    call.own.analogOutputCount = 0;
    ForEachInput(call, CommInputUse::AnalogOutput, [&call](int input, const QString& name) {
        AddAnalogOutput(MakeAnalogOutput(call.index, input, name));
        ++call.own.analogOutputCount;
    });
    return DEV_STATUS_CONTINUE;
}

QByteArray DXOutputWriter::TakeCommand(const DriverCall&, DeviceOutputInfo& job)
{
    QByteArray command = TakeSetting(job);
    while (command.size() < LongestCommand) {
        const QByteArray setting = TakeSetting(job);
        if (setting.isEmpty())
            break;
        command += ';' + setting;
    }
    return command;
}

DeviceStatus DXAcknowledgeAlarms(const DriverCall& call)
{
    if (!DXDriver::SettingsOf(call.own).options.Has(DXOption::AcknowledgeOnRecorder))
        return DEV_STATUS_CONTINUE;
    const WaitCursor waitCursor;
    const OpenedDevice opened(call.index);
    if (!opened || !AskRecorder(call.index, "AK0").IsAccepted())
        return DEV_STATUS_ERROR;
    TheAuditTrail().LogProjectAction(AuditAction::CommandSent, nullptr,
                                     {Format("%s: %s", call.device.name, text::RecorderAlarmAcknowledge)});
    return DEV_STATUS_CONTINUE;
}
