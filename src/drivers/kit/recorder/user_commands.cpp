#include "drivers/kit/recorder/user_commands.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_table.h"

namespace {

RecorderReply Exchange(int index, const QByteArray& command, const UserCommandOptions& options)
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index, options.leastTimeout);
    if (!opened)
        return {};
    if (options.answeredOnBus || GetInterfaceType(index) != InterfaceType::GPIB)
        return AskRecorder(index, command);
    StringToDevice(index, command + "\r\n");
    return {RecorderReply::Kind::Accepted};
}

} // namespace

bool SendUserCommand(int index, const QByteArray& command, std::optional<Text> description,
                     const UserCommandOptions& options)
{
    if (options.askWhenInUse && IsDeviceInUse(index) &&
        AskQuestion(Format(text::DeviceIsAcquiring, GetDeviceTypeName(GetDevice(index).type))) != REQ_CONFIRMED)
        return false;
    const RecorderReply reply = Exchange(index, command, options);
    ReportUserCommand(index, command, description, reply.IsAccepted(), FromCodePage(reply.lines.join('\n')));
    return reply.IsAccepted();
}

void ReportUserCommand(int index, const QByteArray& command, std::optional<Text> description, bool accepted,
                       const QString& answer)
{
    if (accepted) {
        const QString what = description ? LoadResourceText(*description) : FromCodePage(command).trimmed();
        TheAuditTrail().LogProjectAction(AuditAction::CommandSent, nullptr,
                                         {Format("%s: %s", GetDevice(index).name, what)});
        ServiceMessage(text::CommandWasSent);
    } else if (answer.isEmpty()) {
        ServiceMessage(text::CommandNotSent);
    } else {
        ShowMessage(answer);
    }
}
