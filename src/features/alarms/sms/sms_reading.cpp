#include "features/alarms/sms/sms_reading.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "engine/hooks/action_log.h"
#include "features/alarms/sms/sms_chains.h"
#include "platform/code_page.h"

namespace {

constexpr double LongestReadingSeconds = 20;
constexpr QLatin1String ListPrefix("+CMGL:");
constexpr int SenderField = 2;

/// An "OK" right behind a list line is the text of a message.
bool IsComplete(const QByteArray& replies)
{
    const QByteArray end = "\r\nOK\r\n";
    const qsizetype position = replies.lastIndexOf(end);
    if (position < 0)
        return false;
    const QByteArray before = replies.left(position);
    return !before.mid(before.lastIndexOf('\n') + 1).startsWith(ListPrefix.data());
}

} // namespace

bool SmsReading::Begin(const SmsSettings& settings)
{
    if (!m_modem.Open(settings)) {
        TraceCategory(SmsTraceCategory, "SMS GSM OPEN ERROR");
        return false;
    }
    m_modem.Send("AT+CMGF=1\r\n");
    m_start = GetPerformanceSeconds();
    return true;
}

bool SmsReading::Advance(SmsChains& chains)
{
    const QByteArray& replies = m_modem.Replies();
    if (!IsComplete(replies))
        return GetPerformanceSeconds() - m_start > LongestReadingSeconds;
    if (m_step == Step::TextMode) {
        m_modem.Send("AT+CMGL=\"ALL\"\r\n");
        m_step = Step::List;
        return false;
    }
    if (m_step == Step::List)
        TakeMessages(replies, chains);
    m_step = Step::Delete;
    if (m_toDelete.empty())
        return true;
    m_modem.Send(FormatBytes("AT+CMGD=%d\r\n", m_toDelete.front()));
    m_toDelete.pop_front();
    return false;
}

void SmsReading::TakeMessages(const QByteArray& list, SmsChains& chains)
{
    const QStringList lines = FromCodePage(list).split('\n');
    for (qsizetype line = 0; line + 1 < lines.size(); ++line) {
        if (!lines[line].startsWith(ListPrefix))
            continue;
        const QString fields = lines[line].mid(ListPrefix.size());
        const QString sender = fields.section(',', SenderField, SenderField).remove('"').trimmed();
        const QString text = lines[++line].trimmed();
        m_toDelete.push_back(LeadingInt(QStringView(fields).trimmed()));
        chains.Acknowledge(sender, text);
        Connected<ActionLog>().SaveAlarmActionLog({.kind = ActionLogKind::Sms,
                                                   .status = ActionLogStatus::SmsReceived,
                                                   .time = GetLocalTimeSeconds(),
                                                   .source = sender,
                                                   .message = text});
    }
}
