#include "drivers/kit/start_messages.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/settings/messages/messages.h"

namespace {

void Report(const QString& message, int deviceIndex)
{
    if (Connected<MeasurementControl>().IsStartingUnattended())
        AddDeviceMessage(MessageKind::DeviceNotReady, message, deviceIndex);
    else
        ServiceMessageText(message);
}

} // namespace

void ReportStartProblem(const QString& message)
{
    Report(message, NoMessageDevice);
}

void ReportStartProblem(const DriverCall& call, const QString& message)
{
    call.block.text = message;
    Report(message, call.index);
}

bool ConfirmAtStart(const DriverCall& call, const QString& question)
{
    if (!Connected<MeasurementControl>().IsStartingUnattended())
        return AskQuestion(question) == REQ_CONFIRMED;
    ReportStartProblem(call, question);
    return false;
}
