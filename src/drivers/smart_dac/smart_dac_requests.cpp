#include "drivers/smart_dac/smart_dac_requests.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "drivers/kit/opened_device.h"
#include "drivers/smart_dac/smart_dac_configuration.h"
#include "drivers/smart_dac/smart_dac_recording.h"
#include "drivers/smart_dac/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/texts.h"
#include "engine/ftp/ftp_connection.h"

namespace {

constexpr int LoginTraceCategory = 1000;
constexpr double TextTimeout = 10;
constexpr int LongestText = 32;
constexpr int LongestComment = 50;

/// Its place in a command ends with an apostrophe. The recorder has its texts in UTF-8, as in its setup.
QByteArray TextForCommand(const QString& text, int longest = LongestText)
{
    return CleanCommandBytes(text.left(longest).toUtf8(), "'");
}

bool SendText(const DriverCall& call, const QByteArray& command)
{
    const RecorderReply reply = AskRecorder(call.index, command);
    if (!reply.IsAccepted())
        WriteTrace(FromCodePage(reply.FirstLine()), call.device.name);
    return reply.IsAccepted();
}

/// The name and the lot number, then the comments. Empty texts are left out.
QByteArrayList BatchCommands(const QStringList& texts)
{
    QByteArrayList commands;
    const QByteArray name = TextForCommand(texts.value(0));
    const QByteArray lot = CleanCommandText(texts.value(1).left(LongestText), "',");
    if (!lot.isEmpty())
        commands += "OBatName,1,'" + name + "'," + lot;
    else if (!name.isEmpty())
        commands += "OBatName,1,'" + name + "'";
    for (int comment = 1; comment <= 3; ++comment) {
        const QByteArray text = TextForCommand(texts.value(1 + comment), LongestComment);
        if (!text.isEmpty())
            commands += "OBatComment,1," + QByteArray::number(comment) + ",'" + text + "'";
    }
    return commands;
}

} // namespace

DeviceStatus LogInToSmartDac(const DriverCall& call, const SmartDacCredentials& credentials)
{
    if (call.device.interfaceType != InterfaceType::ETHERNET)
        return DEV_STATUS_CONTINUE;
    TraceCategory(LoginTraceCategory, call.device.name, "SmartDac Login");
    const RecorderReply greeting = ReadRecorderReply(call.index);
    TraceCategory(LoginTraceCategory, FromCodePage(greeting.FirstLine()));
    if (greeting.IsAccepted())
        return DEV_STATUS_CONTINUE;
    const bool asksForId = greeting.Begins("E1,402");
    if (!asksForId && !greeting.Begins("E1,401"))
        return DEV_STATUS_EXCEPTION;
    const QByteArray login =
        asksForId ? FormatBytes("CLogin,%s,%s,%s", credentials.user, credentials.id, credentials.password)
                  : FormatBytes("CLogin,%s,%s", credentials.user, credentials.password);
    const RecorderReply reply = AskRecorder(call.index, login, TextSecrecy::Secret);
    TraceCategory(LoginTraceCategory, FromCodePage(reply.FirstLine()));
    if (reply.IsAccepted())
        return DEV_STATUS_CONTINUE;
    SetLastDeviceError(ExplainSmartDacError(call.index, FromCodePage(reply.FirstLine())));
    return reply.IsRefused() ? DEV_STATUS_REFUSED : DEV_STATUS_EXCEPTION;
}

DeviceStatus TestSmartDac(const DriverCall& call, SmartDacDeviceInfo& settings)
{
    return TestOpenedDevice(call, [&] {
        const RecorderReply reply = AskRecorder(call.index, "FUser,0");
        if (reply.kind == RecorderReply::Kind::None)
            return false;
        // Without users there is nothing that one may not do.
        const bool isUser = !reply.FirstLine().isEmpty() && UserLevelOf(reply) != RecorderUserLevel::Administrator;
        settings.userLevel = isUser ? RecorderUserLevel::User : RecorderUserLevel::Administrator;
        return true;
    });
}

DeviceStatus SwitchSmartDacRecording(const DriverCall& call)
{
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    const bool done = call.block.parameter != 0 ? StartSmartDacBackup(call.index) : StopSmartDacBackup(call.index);
    return done ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DeviceStatus AcknowledgeSmartDacAlarm(const DriverCall& call, SmartDacAlarmAckMode mode)
{
    if (mode == SmartDacAlarmAckMode::No)
        return DEV_STATUS_CONTINUE;
    const WaitCursor waitCursor;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    const int input = call.block.parameter;
    const bool isOne =
        mode == SmartDacAlarmAckMode::ChannelAndLevel && input >= 0 && input < call.device.channelNames.size();
    const QByteArray command =
        isOne ? FormatBytes("OAlarmAck,1,%s,%d\n", call.device.channelNames[input], call.block.secondParameter + 1)
              : "OAlarmAck,0\n";
    if (const RecorderReply reply = AskRecorder(call.index, command); !reply.IsAccepted())
        return reply.kind == RecorderReply::Kind::None ? DEV_STATUS_ERROR : DEV_STATUS_EXCEPTION;
    TheAuditTrail().LogProjectAction(AuditAction::CommandSent, nullptr,
                                     {Format("%s: %s", call.device.name, text::RecorderAlarmAcknowledge)});
    return DEV_STATUS_CONTINUE;
}

DeviceStatus DownloadFromSmartDac(const DriverCall& call, const SmartDacCredentials& credentials)
{
    FTPConnection connection;
    const bool connected = [&] {
        const WaitCursor waitCursor;
        return connection.Open(call.device.netAddress, FTPConnection::DefaultPort, credentials.ftpUser,
                               credentials.ftpPassword);
    }();
    if (connected)
        call.block.text = connection.DownloadAndImport({}, "*.G*", {});
    else
        ServiceMessage(text::DeviceNotReady);
    return DEV_STATUS_CONTINUE;
}

DeviceStatus SendSmartDacBatchTexts(const DriverCall& call)
{
    const OpenedDevice opened(call.index, TextTimeout);
    bool sent = static_cast<bool>(opened);
    for (const QByteArray& command : opened ? BatchCommands(call.block.texts) : QByteArrayList())
        sent = SendText(call, command) && sent;
    if (!sent)
        ServiceMessage(text::CannotSendBatchInfo);
    return opened ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DeviceStatus SendSmartDacProjectText(const DriverCall& call)
{
    const OpenedDevice opened(call.index, TextTimeout);
    if (!opened)
        return DEV_STATUS_ERROR;
    const QByteArray command = "OMessage,FREE,10,ALL,'" + TextForCommand(call.block.text) + "'";
    return SendText(call, command) ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
}
