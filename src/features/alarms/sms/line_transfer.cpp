#include "features/alarms/sms/line_transfer.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "engine/hooks/notification_status.h"
#include "engine/project/model/settings/alarm_action.h"
#include "features/alarms/sms/service_centre_blocks.h"
#include "platform/code_page.h"

#include <QRegularExpression>

#include <vector>

namespace {

constexpr double CallSeconds = 120;
constexpr double LogOnSeconds = 10;
constexpr double AnswerSeconds = 90;
constexpr char EndOfBlock = '\x03';

// Fields of UCP's answer to a submission, and of its delivery notification.
constexpr int AcknowledgeField = 4;
constexpr int ErrorCodeField = 5;
constexpr int ErrorTextField = 6;
constexpr int DeliveryStatusField = 19;
constexpr int MessageField = 24;

/// How a call that did not get through is numbered in the trace.
enum class SmsLineStatus {
    NothingReported = 0,
    Refused = 1,
    Busy = 2,
    Disconnected = 4
};

SmsLineStatus LineStatusOf(CallState state)
{
    switch (state) {
    case CallState::Failed:
        return SmsLineStatus::Refused;
    case CallState::Busy:
        return SmsLineStatus::Busy;
    case CallState::Disconnected:
        return SmsLineStatus::Disconnected;
    default:
        return SmsLineStatus::NothingReported;
    }
}

} // namespace

std::optional<SmsOutcome> LineTransfer::Advance(const AlarmActionInfo& action)
{
    switch (m_step) {
    case Step::Dial:
        return Dial();
    case Step::AwaitCall:
        return AwaitCall();
    case Step::TapPrompt:
    case Step::TapGoAhead:
        return LogOn();
    case Step::Send:
        SendToServiceCenter(action);
        return std::nullopt;
    default:
        return AwaitAnswer(action);
    }
}

std::optional<SmsOutcome> LineTransfer::Dial()
{
    if (!IsTryDue())
        return std::nullopt;
    TheNotificationStatus().sms = SmsState::Starting;
    m_lineStatus = CallState::Dialing;
    if (m_modemId)
        m_call = TapiMakeCall(*m_modemId, Setup().serviceCentre, [this](CallState state) { m_lineStatus = state; });
    if (!m_call)
        return SmsOutcome{ActionLogStatus::SmsModemError};
    WriteTrace("SMS Line opened");
    m_step = Step::AwaitCall;
    RestartStepTime();
    return std::nullopt;
}

std::optional<SmsOutcome> LineTransfer::AwaitCall()
{
    const CallState state = m_lineStatus;
    if (state == CallState::Connected) {
        const auto handle = TapiGetCommHandle(*m_call);
        if (!handle || !m_line.Open(OpenFlag::KeepLineSettings, handle))
            return SmsOutcome{};
        WriteTrace("SMS Connected");
        TheNotificationStatus().sms = SmsState::Sending;
        if (Setup().protocol == SmsProtocol::Tap)
            Send("\r", Step::TapPrompt);
        else
            m_step = Step::Send;
        return std::nullopt;
    }
    const SmsLineStatus status = LineStatusOf(state);
    if (status == SmsLineStatus::NothingReported && SecondsInStep() <= CallSeconds) {
        TheNotificationStatus().sms = SmsState::Connecting;
        return std::nullopt;
    }
    TheNotificationStatus().sms = SmsState::CallAborted;
    WriteTrace(Format("SMS Abort-LineStatus: %d", static_cast<int>(status)));
    return AbortTry(
        {status == SmsLineStatus::Refused ? ActionLogStatus::SmsModemError : ActionLogStatus::NoConnection});
}

std::optional<SmsOutcome> LineTransfer::LogOn()
{
    if (!Receive(LogOnSeconds))
        return AbortTry();
    if (m_step == Step::TapPrompt && m_replyBuffer.contains("ID="))
        Send("\x1BPG1\r", Step::TapGoAhead);
    else if (m_step == Step::TapGoAhead && m_replyBuffer.toUpper().contains("\x1B[P"))
        m_step = Step::Send;
    return std::nullopt;
}

void LineTransfer::SendToServiceCenter(const AlarmActionInfo& action)
{
    const auto makeBlock = Setup().protocol == SmsProtocol::Tap ? MakeTapBlock : MakeUcpBlock;
    Send(makeBlock(SmsEntryNumber(action.smsNumbers.at(m_numberIndex)), ToCodePage(action.text)), Step::Answer);
}

std::optional<SmsOutcome> LineTransfer::AwaitAnswer(const AlarmActionInfo& action)
{
    if (!Receive(AnswerSeconds))
        return AbortTry();
    if (Setup().protocol == SmsProtocol::Tap)
        return TakeTapAnswer();
    if (m_step == Step::Answer) {
        if (const std::optional<SmsOutcome> failure = TakeUcpAnswer())
            return AbortTry(*failure);
    }
    return m_step == Step::UcpNotification ? TakeUcpNotification(action) : std::nullopt;
}

std::optional<SmsOutcome> LineTransfer::TakeTapAnswer()
{
    // On a slow line the answer comes in pieces.
    const QString answer = FromCodePage(m_replyBuffer).toUpper();
    if (!answer.contains(QRegularExpression("\\S.*[\r\n\x03]")))
        return std::nullopt;
    m_line.Write("\x04\r");
    if (answer.contains(QRegularExpression("\\bSUCCESSFUL(LY)?\\b")))
        return SmsOutcome{ActionLogStatus::Sent};
    return SmsOutcome{ActionLogStatus::Error, answer.section(EndOfBlock, 0, 0)};
}

/// Gives a refusal; an acceptance leads to the next step.
std::optional<SmsOutcome> LineTransfer::TakeUcpAnswer()
{
    const qsizetype end = m_replyBuffer.indexOf(EndOfBlock);
    if (end < 0)
        return std::nullopt;
    const QByteArray answer = m_replyBuffer.left(end);
    m_replyBuffer.remove(0, end + 1);
    if (GetSlashField(answer, AcknowledgeField).startsWith('A')) {
        m_step = Step::UcpNotification;
        return std::nullopt;
    }
    QString reason = FromCodePage(GetSlashField(answer, ErrorTextField));
    if (reason.isEmpty())
        reason = Format("Code: %d", LeadingInt(QByteArrayView(GetSlashField(answer, ErrorCodeField))));
    WriteTrace(reason);
    return SmsOutcome{ActionLogStatus::Error, reason};
}

std::optional<SmsOutcome> LineTransfer::TakeUcpNotification(const AlarmActionInfo& action)
{
    if (!m_replyBuffer.contains(EndOfBlock))
        return std::nullopt;
    const QString report = FromCodePage(QByteArray::fromHex(GetSlashField(m_replyBuffer, MessageField)));
    WriteTrace(report);
    if (GetSlashField(m_replyBuffer, DeliveryStatusField).startsWith('0')) {
        WriteTrace("SMS Delivered");
        return SmsOutcome{ActionLogStatus::Sent, report};
    }
    const std::optional<int> next = FindNextSmsNumber(action, m_numberIndex);
    WriteTrace(next ? "SMS not delivered. Calling next number" : "SMS failed");
    if (!next)
        return SmsOutcome{ActionLogStatus::Error, report};
    m_numberIndex = *next;
    CountTriesAnew();
    CloseConnection();
    return std::nullopt;
}

bool LineTransfer::Receive(double limitSeconds)
{
    if (SecondsInStep() > limitSeconds || m_lineStatus != CallState::Connected)
        return false;
    std::vector<std::uint8_t> bytes(m_line.BytesWaiting());
    if (!bytes.empty()) {
        const QByteArrayView received(bytes.data(), static_cast<qsizetype>(m_line.ReadExact(bytes)));
        WriteTrace(FromCodePage(received));
        m_replyBuffer.append(received);
    }
    return true;
}

void LineTransfer::Send(const QByteArray& bytes, Step next)
{
    m_replyBuffer.clear();
    m_line.Write(bytes);
    m_step = next;
    RestartStepTime();
}

std::optional<SmsOutcome> LineTransfer::AbortTry(SmsOutcome failure)
{
    CloseConnection();
    return FailTry(std::move(failure));
}

void LineTransfer::CloseConnection()
{
    m_line.Close();
    if (m_call)
        TapiHangUp(true, std::move(m_call));
    m_step = Step::Dial;
}
